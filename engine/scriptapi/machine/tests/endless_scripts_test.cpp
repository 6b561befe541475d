#include "engine/scriptapi/testing/tests/test_game.h"

namespace {

struct Case {
    const char* name;
    const char* script;
    const char* stoppedFunction; // null: the user ends it when the game stops
};

using EndlessScripts = testing::TestWithParam<Case>;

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
