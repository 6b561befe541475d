#include "engine/edit/objects/evening_out.h"

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/shapes/primitives.h"

using EveningOut = EditTest;

TEST_F(EveningOut, BordersOfASlopeComeTogether) {
    MakeCurrent(scene, Sample::ground);
    Object3D& ground = Mesh(Sample::ground);
    CreateGridMesh(ground, 16, 16, 4);
    ground.status = exteriorStatus;
    for (ObjectVertex& vertex : ground.vertices) {
        vertex.y = vertex.x;
    }
    ASSERT_TRUE(IsDone(MakeBordersFitAverage(edit)));
    for (const ObjectVertex& vertex : ground.vertices) {
        if (std::abs(vertex.z) < 7) {
            const bool isBorder = std::abs(vertex.x) > 7;
            EXPECT_NEAR(vertex.y, isBorder ? 0 : vertex.x, isBorder ? 2 : 0) << vertex.x;
        }
    }
}

TEST_F(EveningOut, SmallFacesCollapseAwayFromTheBorder) {
    MakeCurrent(scene, Sample::ground);
    CreateGridMesh(Mesh(Sample::ground), 1, 1, 2);
    EXPECT_FALSE(IsDone(CollapseSmallFaces(edit)));
    CreateGridMesh(Mesh(Sample::ground), 4, 4, 12);
    ASSERT_TRUE(IsDone(CollapseSmallFaces(edit)));
    EXPECT_LT(FaceCount(Mesh(Sample::ground)), 12 * 12 * 2 - 20);
}
