#include "engine/game/run_shares.h"
#include "engine/game/thread_shares.h"
#include "engine/runtime/collisions/quarter_grid.h"
#include "engine/scriptapi/testing/tests/test_game.h"

namespace {

using testing::ElementsAre;

// The red box 0 is 1 x 1 x 1 around the origin; the heights push it down, to larger y.
TEST(QuarterProbes, LiftedBox) {
    TestGame game;
    game.Compile(R"(
        vector O, down, corner, size, place, p;
        void OPEN() {
            O.x = 0.1; O.y = -2; O.z = 0.2; down.y = 1;
            corner.x = -0.5; corner.z = -0.5; size.x = 1; size.y = 5; size.z = 1;
        }
        void LOOP() {
            LOGi(collideAddedQuarterPosition(0, O, down, down, corner, size, size, place));
            pointI(p);
            LOGf(p.y);
            LOGi(collideAddedQuarterStage(0, O, down, down, corner, size, size, place, place));
            O.x = 9;
            LOGi(collideAddedQuarterPosition(0, O, down, down, corner, size, size, place));
        })");
    game.Start();
    for (auto& row : ThreadShare<QuarterGrid>(game.session).quarterHeights) {
        row.fill(3);
    }
    game.Frames();
    EXPECT_THAT(game.logged, ElementsAre("1", "2.5", "1", "0"));
}

} // namespace
