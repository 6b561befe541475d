// Scripts on several threads: what each has for itself, and all functions at once.

#include <cstdlib>
#include <random>

#include "engine/game/project_scripts.h"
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

// ---- All functions at once

// What may be called while others run, which is not what ends the game or waits for the user. The
// threads only read it.
std::vector<const ScriptFunction*> calledFunctions;

ScriptArgument RandomArgument(ScriptKind kind, std::minstd_rand& random, float (&values)[16]) {
    constexpr const char* texts[] = {"text", "numbers", "callback", "BOX0", "packed.txt"};
    const auto number = static_cast<int>(random() % 5);
    std::ranges::fill(values, static_cast<float>(number));
    return kind == ScriptKind::String      ? ScriptArgument(texts[number])
           : kind == ScriptKind::Structure ? ScriptArgument(values, 16)
                                           : ScriptArgument(number);
}

// Gate::Free, so that each call passes its own gate.
int32_t CallFunctions(ScriptCall& call) {
    constexpr int64_t roundsOfCall = 1000; // then its loops and waits are stopped
    std::minstd_rand random(call.Int(0));
    for (int i = 0; i < call.Int(1) && !call.context.stopRequested; i++) {
        const ScriptFunction& function = *calledFunctions[random() % calledFunctions.size()];
        float values[maximumParameters][16];
        std::vector<ScriptArgument> arguments;
        for (const ScriptParameter& parameter : function.parameters) {
            arguments.push_back(RandomArgument(parameter.kind, random, values[arguments.size()]));
        }
        call.context.roundsLeft = roundsOfCall;
        RunScriptFunction(call.context, function, arguments);
        call.context.roundsLeft = INT64_MAX;
        ClearScriptError(call.context);
    }
    return 0;
}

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

// A thread of another scene covers a clone, whose function in the main script is still running.
TEST(RunningFunctions, AreNotReplacedWhileOtherScenesUseThem) {
    TestGame game({.bind = BindScriptFunctions});
    game.session.script->parallelGraceSeconds = 0.1;
    game.scene.scripts[1] = R"(
        void work() { sceneSet(-1); petalsGenerate(0, 1, 1, 1, 1, 0, 0); }
        void OPEN() { createThread("work"); } void LOOP() {} void CLOSE() {})";
    game.Compile(R"(
        int turn;
        int isCovered(int clone) { turn = 1; while (1) waitMS(1); return 0; }
        void OPEN() {
            petalsInit(0, 10);
            setCloneGenerate(0, "isCovered");
            secondarySceneFromScript(1, 1);
            secondarySceneOPEN(1);
            while (turn == 0) waitMS(1);
        })");
    game.Start();
    EXPECT_TRUE(RecompileFunctionText(game.session, "isCovered",
                                      "int isCovered(int clone) { return 0; }", 3));
    EXPECT_THAT(game.session.game->scripts.errors,
                testing::ElementsAre(testing::HasSubstr("work(...)")));
    game.Stop();
    EXPECT_THAT(game.logged, testing::IsEmpty());
}

// For asserts and the thread sanitizer. CALLS=100000 in the environment calls more of them, and
// SEED=2 others.
TEST(AllFunctions, MayBeCalledByThreadsAtOnce) {
    constexpr ScriptHandler callFunctions[] = {
        {"int callFunctions(int seed,int n)", CallFunctions, Gate::Free}};
    TestGame game({.bind = BindScriptFunctions});
    BindHandlers(game.session, callFunctions);
    game.session.script->keepAlive = nullptr;
    game.session.script->parallelGraceSeconds = 0;
    calledFunctions.clear();
    for (const ScriptFunction& function : game.session.script->api.functions) {
        const std::string name = " " + function.name + " ";
        if (!function.isVariadic && function.intHandler != nullptr &&
            std::string(" " NOT_WALKED " callFunctions LOGpixel ").find(name) ==
                std::string::npos) {
            calledFunctions.push_back(&function);
        }
    }
    const auto setting = [](const char* name, const char* usual) {
        const char* value = std::getenv(name);
        return std::string(value != nullptr ? value : usual);
    };
    const std::string calls = setting("CALLS", "300"), seed = setting("SEED", "1");
    game.Compile(Joined(R"(
        string text = "text"; int numbers[64]; int n = )",
                        seed, R"(000;
        int callback() { return 0; }
        void work() { callFunctions(n * 2 + 1, )",
                        calls, R"(); }
        void LOOP() {
            int first, second;
            n++;
            first = createThread("work");
            second = createThread("work");
            callFunctions(n * 2, )",
                        calls, R"();
            threadJoin(first);
            threadJoin(second);
        })"));
    for (int i = 0; i < 3; i++) {
        game.session.game->runStopRequest = goOn;
        game.Start();
        game.Frames();
    }
    game.Stop();
}
