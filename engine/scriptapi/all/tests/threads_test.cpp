// Scripts on several threads: what each has for itself, and all functions at once.

#include <random>

#include "engine/script/gate.h"
#include "engine/scriptapi/all/script_functions.h"
#include "engine/scriptapi/arguments/handlers.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "platform/basics/joined_text.h"

namespace {

struct Choice {
    const char* name;
    const char* ofGame;
    const char* ofThread;
    const char* question; // logs what is chosen
    const char* gameAnswer;
    const char* threadAnswer;
};

using ChoicesOfThreads = testing::TestWithParam<Choice>;

} // namespace

// A thread begins with what its creator has chosen. Then neither sees what the other one chooses.
TEST_P(ChoicesOfThreads, AreItsOwn) {
    const Choice& choice = GetParam();
    const std::string script = Joined(
        "int turn; char s[256]; void ask() { ", choice.question, " } void work() { ask(); ",
        choice.ofThread, " turn = 1; while (turn == 1) waitMS(1); ask(); } void OPEN() { int t; ",
        choice.ofGame,
        " t = createThread(\"work\"); while (turn == 0) waitMS(1); ask(); turn = 2; "
        "threadJoin(t); ask(); }");
    TestGame game({.bind = BindScriptFunctions, .picture = true, .fonts = true});
    const std::string_view first = choice.gameAnswer, second = choice.threadAnswer;
    EXPECT_THAT(game.Play(script), testing::ElementsAre(first, first, second, first));
}

INSTANTIATE_TEST_SUITE_P(
    , ChoicesOfThreads,
    testing::Values(Choice{"Object", "selectObject(0);", "selectObject(newSphere(1, 8));",
                           "LOGi(getnbVertices());", "24", "65"},
                    Choice{"Folder", "mkdir(\"a\"); mkdir(\"b\"); chdir(\"a\");",
                           "chdir(\"../b\");", "getdir(s); getDirectoryFromPath(s, s); LOG(s);",
                           "a", "b"},
                    Choice{"Colour", "setRenderTarget(SECONDARY4, 0); setColorQuad(0, 1, 0);",
                           "setColorQuad(1, 0, 0);",
                           "QuadNA(TEXTURE_WHITE, 0, 0, 32, 32, 0, 0, 1, 1); LOGpixel(8, 8);",
                           "0 255 0", "255 0 0"},
                    Choice{"Target", "setRenderTarget(PRIMARY, 0);",
                           "setRenderTarget(SECONDARY4, 0);", "LOGi(xRender());", "64", "1024"},
                    Choice{"Bank", "petalsSwitchBase(1);", "petalsSwitchBase(2);",
                           "LOGi(petalsGetBase());", "1", "2"}),
    [](const auto& info) { return std::string(info.param.name); });

// A thread may write into a file that the game has opened before, whatever is closed meanwhile.
TEST(FilesOfThreads, KeepTheirNumbers) {
    TestGame game({.bind = BindScriptFunctions});
    EXPECT_THAT(game.Play(R"(
        int turn, notes;
        char line[32];
        void work() {
            while (turn == 0) waitMS(1);
            filePutS(notes, "line");
        }
        void OPEN() {
            int first, scores, thread;
            strcpy(line, "note");
            first = fileOpen("first.txt", WRITE);
            notes = fileOpen("notes.txt", WRITE);
            thread = createThread("work");
            fileClose(first);
            scores = fileOpen("scores.txt", WRITE);
            turn = 1;
            threadJoin(thread);
            LOGall(scores, notes, fileClose(scores), fileClose(notes));
            LOGall(fileExists("scores.txt"), fileExists("notes.txt"));
        })"),
                testing::ElementsAre("0 1 0 0", "0 6"));
}
