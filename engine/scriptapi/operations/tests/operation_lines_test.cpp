#include "engine/edit/core/workbench.h"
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

// The second list goes on with the path of the first.
TEST(OperationLines, LeaveTheEditorsShapePathAlone) {
    TestGame game;
    const std::vector<Vec3> path = {{1, 2, 3}};
    game.session.workbench->shapePath = path;
    const size_t before = game.scene.worldObjects.size();
    game.Run(R"(GenScriptAdd("ADD CUBE 1 1 1\nRESETSHAPE\nSHAPE 0 0 0\nSHAPE 9 0 0"); GenScriptDo();
                GenScriptClean(); GenScriptAdd("SHAPED -1 50 0"); GenScriptDo();)");
    EXPECT_GT(game.scene.worldObjects.size(), before + 2);
    EXPECT_EQ(game.session.workbench->shapePath, path);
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
