#include "editor/commands/tests/command_fixture.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/weld.h"

// Two balls apart from each other; the scene's other objects stay.
TEST_F(CommandTest, BallsBecomeOneObjectThatIsSeenFromOutside) {
    constexpr int metaballAdd = 345, compileMetaballs = 346;
    const int others = WorldObjectCount(Scene());
    RunCommand(compileMetaballs);
    EXPECT_NE(TakeMessages(), "");
    for (const float x : {50.0f, 60.0f}) {
        RunCommand(metaballAdd);
        PutObject(*Scene().worldObjects.back(), {{x, 0, 0}, {}});
    }
    RunCommand(compileMetaballs);
    ASSERT_EQ(WorldObjectCount(Scene()), others + 1);
    const Object3D& surface = *Scene().worldObjects.back();
    EXPECT_GT(VertexCount(surface), 20);
    EXPECT_GT(EnclosedVolume(*MergeCloseVerticesWith(surface, 1e-5f, -1)), 0);
    for (const ObjectVertex& vertex : surface.vertices) {
        EXPECT_NEAR(vertex.x, 55, 10);
    }
}
