#include "engine/scriptapi/testing/tests/test_game.h"

namespace {

// A red box that only clone 0 shows stands before the white room.
TEST(CloneDraws, PollingFunctionChoosesWhatIsDrawn) {
    TestGame game({.picture = true});
    const auto showsBox = [&](const std::string& source) {
        game.Run(R"(setNBClones(1); setClonePosition(0, 0, 0, 0); setClonePolling(0, "Poll");)",
                 "void Poll() { setTemporaryCloneWO(" + source + "); }");
        for (AddedObjectState& state : game.scene.addedStates) {
            state.visible = false;
        }
        game.Frames();
        const std::array<int, 4> pixel = game.PixelAt(32, 32);
        return pixel[0] > 2 * pixel[1];
    };
    EXPECT_TRUE(showsBox("1"));
    EXPECT_FALSE(showsBox("-1"));
    EXPECT_FALSE(showsBox("3"));
}

} // namespace
