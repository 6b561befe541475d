#include <thread>

#include "engine/game/project_scripts.h"
#include "engine/scriptapi/arguments/handlers.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

struct Case {
    const char* name;
    const char* script;
    const char* stoppedFunction; // null: the user ends it when the game stops
};

using EndlessScripts = testing::TestWithParam<Case>;

int32_t LoadLevel(ScriptCall&) {
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    return 0;
}

int32_t RunOnInterfaceThread(ScriptCall& call) {
    const ScriptProgram& program = call.Program();
    return RunScriptFunction(call.context,
                             *FunctionAt(program, FindScriptFunction(program, call.Text(0))));
}

} // namespace

// The user presses Esc as soon as the window is served.
TEST_P(EndlessScripts, AreStopped) {
    TestGame game;
    game.host.keepAlive = [](std::string_view) { return true; };
    game.Compile("void spin() { while (1) {} } parallel beside() { while (1) { flush(); } }\n" +
                 std::string(GetParam().script));
    game.Start();
    game.Frames();
    game.Stop();
    const char* function = GetParam().stoppedFunction;
    EXPECT_EQ(
        game.session.game->error,
        function ? "Stopped. In calling function \"" + std::string(function) + "(...)\"." : "");

    // Nothing of it stays.
    EXPECT_THAT(game.Run("LOGi(join());"), testing::ElementsAre("1"));
}

INSTANTIATE_TEST_SUITE_P(
    , EndlessScripts,
    testing::Values(
        Case{"InOpen", "void OPEN() { while (1) {} }", "OPEN"},
        Case{"InLoopWithHandlers", "void LOOP() { beside(); while (1) { flush(); } }", "LOOP"},
        Case{"InClose", "void CLOSE() { executeFunction(\"spin\"); }", "spin"},
        Case{"InAMethod", "void OPEN() { registerMethod(0, \"spin\"); toggleMethods(1, 0); }",
             "spin"},
        Case{"WaitingForAThread", "void LOOP() { threadJoin(createThread(\"spin\")); }", "LOOP"},
        Case{"WaitingForRoom", "void LOOP() { while (1) { beside(); } }", "LOOP"},
        Case{"InAThread", "void OPEN() { createThread(\"spin\"); }", nullptr},
        Case{"InAParallelFunction", "void OPEN() { beside(); } void CLOSE() { beside(); }",
             nullptr}),
    [](const auto& info) { return std::string(info.param.name); });

// Logs, which scripts leave open until the game stops, leave no copies.
TEST(TheStop, KeepsOldFilesThatAreHalfReplaced) {
    for (const auto& [script, old] :
         {std::pair("void CLOSE() { save(); while (1) {} }", "whole"),
          {"void work() { save(); isSaving = 1; while (1) {} } "
           "void OPEN() { createThread(\"work\"); "
           "while (isSaving == 0) waitMS(1); }",
           "whole"},
          {"void CLOSE() { save(); fileClose(99); }", "whole"},
          {"void LOOP() { if (isSaving) fileClose(99); save(); isSaving = 1; }", "whole"},
          {"void OPEN() { save(); } void LOOP() { fileClose(99); }", ""},
          {"void CLOSE() { save(); }", ""}}) {
        SCOPED_TRACE(script);
        TestGame game;
        game.host.keepAlive = [](std::string_view) { return true; };
        const std::string path = JoinPath(game.folder.Path(), "game.txt");
        ASSERT_TRUE(SaveTextFile(path, "whole") && SaveTextFile(path + ".old", "the user's"));
        game.Compile(
            "int isSaving; char line[8]; void save() { strcpy(line, \"half\"); "
            "filePutS(fileOpen(\"game.txt\", WRITE), \"line\"); } " +
            std::string(script));
        game.Start();
        game.Frames(2);
        game.Stop();
        EXPECT_EQ(ReadTextFile(path), "half\r\n");
        EXPECT_EQ(ReadTextFile(path + ".old"), "the user's");
        EXPECT_EQ(ReadTextFile(path + ".old2").value_or(""), old);
    }
}

// Players go on after errors.
TEST(TheStop, KeepsOneOldVersionOfWhatAPlayerHasHalfReplaced) {
    TestGame game;
    game.host.isPlayer = true;
    const auto pathOf = [&](const char* name) { return JoinPath(game.folder.Path(), name); };
    ASSERT_TRUE(SaveTextFile(pathOf("game.txt"), "whole") &&
                SaveTextFile(pathOf("log.txt"), "last game's"));
    game.Compile(R"(
        void OPEN() { fileOpen("log.txt", WRITE); }
        void LOOP() { fileOpen("game.txt", WRITE); fileClose(99); }
        void CLOSE() { fileClose(2); })");
    game.Start();
    game.Frames(2);
    game.Stop();
    EXPECT_EQ(ReadTextFile(pathOf("game.txt.old")), "whole");
    EXPECT_FALSE(FileExists(pathOf("game.txt.old2")));
    EXPECT_FALSE(FileExists(pathOf("log.txt.old")));
}

// Longer than the second after which the user is asked.
TEST(TheStop, LetsBackgroundWorkEnd) {
    TestGame game;
    std::string awaited;
    game.host.keepAlive = [&](std::string_view function) {
        awaited = function;
        return false;
    };
    EXPECT_THAT(game.Play(R"(
        int saved;
        parallel save() { waitMS(1200); saved = 1; }
        void OPEN() { save(); }
        void CLOSE() { LOGi(saved); })"),
                testing::ElementsAre("1"));
    EXPECT_EQ(awaited, "save");
}

// With the new code; what never ends can't get it, and is told.
TEST(RepeatingThreads, GoOnWhenAFunctionChangesWhileTheGameRuns) {
    TestGame game;
    game.session.script->parallelGraceSeconds = 0.1;
    game.Compile(R"(
        int old, changed;
        void tick() { old++; }
        void work() { while (1) waitMS(1); }
        void OPEN() { createThreadMS("tick", 1); createThread("work"); while (old == 0) waitMS(1); }
        void LOOP() { while (changed == 0) waitMS(1); })");
    game.Start();
    EXPECT_TRUE(RecompileFunctionText(game.session, "tick", "void tick() { changed++; }", 3));
    EXPECT_THAT(game.session.game->scripts.errors,
                testing::ElementsAre(testing::HasSubstr("work(...)")));
    game.Frames();
    game.Stop();
    EXPECT_THAT(game.logged, testing::IsEmpty());
}

// So there are pictures between them.
TEST(TheMainScript, GetsItsTurnBesideLongCallsOfThreads) {
    constexpr ScriptHandler handlers[] = {{"int loadLevel()", LoadLevel}};
    TestGame game;
    BindHandlers(game.session, handlers);
    EXPECT_THAT(game.Play(R"(
        int loaded;
        void work() { int i; for (i = 0; i < 6; i++) { loadLevel(); loaded++; } }
        void OPEN() { createThread("work"); }
        void LOOP() { int i; for (i = 0; i < 100000; i++) isBaseOVQ(); LOGi(loaded < 6); })"),
                testing::ElementsAre("1"));
}

// The interface thread is in the middle of a call for the first one when the second one joins it.
TEST(JoinedThreads, DontWaitForEachOther) {
    constexpr ScriptHandler handlers[] = {
        {"int runHere(char * function)", RunOnInterfaceThread, Gate::Device}};
    TestGame game;
    BindHandlers(game.session, handlers);
    EXPECT_THAT(game.Play(R"(
        int first, step;
        void outer() { step = 1; while (step == 1) waitMS(1); }
        void inner() { threadJoin(first); step = 2; }
        void work() { runHere("outer"); }
        void other() { while (step == 0) waitMS(1); runHere("inner"); }
        void OPEN() {
            int second;
            second = createThread("other"); # before any call can be in its way
            first = createThread("work");
            threadJoin(second);
            LOGi(step);
        })"),
                testing::ElementsAre("2"));
}
