#include "engine/scriptapi/testing/tests/test_game.h"

using testing::ElementsAre;
using testing::SizeIs;

TEST(OperationLines, RunOnTheSceneAndAreUndoneAtTheStop) {
    TestGame game;
    game.scene.editTargetAdded = game.scene.multiSelectMode = true;
    game.scene.addedStates[1].selected = game.scene.addedStates[2].selected = true;
    EXPECT_THAT(game.Run(R"(GenScriptAdd("  NONSENSE\n\n\tALIGNX\n"); LOGf(getAddX(2));
                            GenScriptDo(); LOGf(getAddX(2)); GenScriptClean(); GenScriptDo();)"),
                ElementsAre("6", "3"));
    EXPECT_THAT(game.debugLines, SizeIs(1));
    game.Stop();
    EXPECT_EQ(game.scene.addedObjects[2]->x, 6);
}
