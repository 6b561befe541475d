#pragma once

// The tests that every subject of script functions has without writing any:
//
//     Scripts.NAME     each tests/NAME.script logs what its comments expect
//     Pages.Examples   so does each example in docs/script-functions/SUBJECT*.md
//     Pages.NameAll    and these pages name every function that it binds
//     Walk.*           no argument makes one of its functions crash or hang

#include <map>

#include "engine/scriptapi/testing/tests/test_game.h"

struct TestedSubject {
    std::string name; // of its folder
    SessionBinder bind = nullptr;
    SessionBinder bindOthers = nullptr; // what its scripts need, too
    std::string notWalked;              // names of functions, with blanks between them
};

// The build calls it; see cmake/ScriptSubject.cmake.
bool RegisterSubjectTests(const TestedSubject& subject);

// What the "//:" comments of a script ask for.
struct TestScriptWishes {
    TestGameOptions options;
    int frames = 1;
};
TestScriptWishes WishesOfTestScript(const std::string& text);

// Compares what a script has logged with its "//>" comments.
void CheckTestLog(const std::vector<std::string>& logged, const std::string& text);
// Plays it as its "//:" comments ask.
void CheckTestScript(const std::string& text, SessionBinder bind);
// Each block of C with an OPEN, a LOOP or a CLOSE, of which none may be missing. The page is one of
// docs/script-functions.
int CheckPageExamples(const std::string& page, SessionBinder bind);

struct TestScript {
    std::string name; // "clones/clones.script", "clones.md 2"
    std::string text;
};
// The test scripts of all subjects, and the examples of all pages.
std::vector<TestScript> AllTestScripts();

// The names of the functions that the subject binds, by their signatures.
std::map<std::string_view, std::string> FunctionsOfSubject(const TestedSubject& subject);

// Calls each of them in one game with -1, 0, the counts of things, the largest numbers, NaN and
// with empty, overlong and meaningful texts. A crash prints the call. With WALK=name in the
// environment only functions with that in their names are called.
void WalkScriptFunctions(const TestedSubject& subject, TestScene scene);
