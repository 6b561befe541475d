#include "engine/game/object_pack_jobs.h"
#include "engine/mesh/object3d.h"
#include "engine/scriptapi/testing/tests/test_game.h"

// The figure's side is put on that of the room. The refused line is run only once.
TEST(OperationLines, RunOnTheSceneAndAreUndoneAtTheStop) {
    TestGame game;
    const auto figureX = [&] { return game.scene.worldObjects[1]->vertices[0].x; };
    const float before = figureX();
    game.scene.selectedObjectIndex = {0, 1};
    game.Run(R"(GenScriptAdd("  NONSENSE\n\n\tALIGNX\n"); GenScriptDo();
                GenScriptClean(); GenScriptDo();)");
    EXPECT_LT(figureX(), before - 5);
    EXPECT_THAT(game.debugLines, testing::SizeIs(1));
    game.Stop();
    EXPECT_EQ(figureX(), before);
}

TEST(OperationLines, WakeObjects) {
    TestGame game;
    game.Compile(R"(void LOOP() { GenScriptAdd("FIT AFFINE"); GenScriptDo(); })");
    game.Start();
    game.scene.selectedObjectIndex = {1, 0};
    RunObjectPackJob(game.scene, 1, PackJob::SleepWorld);
    ASSERT_TRUE(game.scene.worldObjects[1]->faces.empty());
    game.Frames(1);
    EXPECT_THAT(game.debugLines, testing::IsEmpty());
}
