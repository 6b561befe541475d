#include "engine/edit/objects/alignment.h"

#include "engine/edit/core/instances.h"
#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object_bounds.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_keys.h"

using Alignment = EditTest;

TEST_F(Alignment, SidesMeetAndKeysFollow) {
    scene.selectedObjectIndex = {Sample::block.index, Sample::morph.index};
    const Object3D& fixed = Mesh(Sample::block);
    const Object3D& moved = Mesh(Sample::morph);
    ASSERT_TRUE(IsDone(AlignSecondObject(edit, {.axis = 1})));
    EXPECT_NEAR(moved.y + MinVertexY(moved), fixed.y + MinVertexY(fixed), 1e-5);
    ASSERT_TRUE(IsDone(AlignSecondObject(edit, {.axis = 1, .largest = true})));
    EXPECT_NEAR(moved.y + MaxVertexY(moved), fixed.y + MaxVertexY(fixed), 1e-5);
    EXPECT_EQ(moved.keys[0].vertices[3].position, Position(moved.vertices[3]));

    scene.selectedObjectIndex[1] = Sample::figure.index;
    const float vertexX = Mesh(Sample::figure).vertices[0].x;
    ASSERT_TRUE(IsDone(AlignSecondObject(edit, {.axis = 0})));
    EXPECT_NEAR(scene.worldSkeletons[Sample::figure.index]->bones[1].pivot.x,
                Mesh(Sample::figure).vertices[0].x - vertexX, 1e-5);

    scene.multiSelectMode = true;
    EXPECT_EQ(AlignSecondObject(edit, {}).kind, OutcomeKind::Refused);
}

TEST_F(Alignment, TurnedObjectsMoveAlongTheAxesOfTheWorld) {
    scene.selectedObjectIndex = {Sample::block.index, Sample::morph.index};
    Object3D& morph = Mesh(Sample::morph);
    morph.ry = 90;
    const Vec3 before = ComputeObjectWorldBounds(morph).min;
    ASSERT_TRUE(IsDone(AlignSecondObject(edit, {.axis = 0})));
    const Vec3 after = ComputeObjectWorldBounds(morph).min;
    EXPECT_NEAR(after.x, ComputeObjectWorldBounds(Mesh(Sample::block)).min.x, 1e-4);
    EXPECT_NEAR(after.z, before.z, 1e-4);
}

// The instance shows the crate, a ball that stays where it is.
TEST_F(Alignment, AddedObjectsMoveAlongTheAxesOfTheWorld) {
    scene.editTargetAdded = true;
    for (const ObjectRef second : {Sample::flag, Sample::instance}) {
        scene.selectedObjectIndex = {Sample::crate.index, second.index};
        PutObject(Mesh(second), {{3, 1, 2}, {0, 45, 0}});
        ASSERT_TRUE(IsDone(AlignSecondObject(edit, {.axis = 0, .largest = true})));
        const Mat4 placement = StandingPlacement(Mesh(second));
        float side = -100;
        for (const ObjectVertex& vertex : MeshOf(scene, second).vertices) {
            side = std::max(side, Transformed(Position(vertex), placement).x);
        }
        EXPECT_NEAR(side, 6 + 1, 1e-4);
        EXPECT_EQ(Mesh(Sample::crate).x, 6);
        EXPECT_NEAR(VertexBounds(Mesh(Sample::crate)).max.x, 1, 1e-4);
    }
}

TEST_F(Alignment, KeysStandOnTheSameGround) {
    MakeCurrent(scene, Sample::morph);
    ASSERT_TRUE(IsDone(AlignKeysOnGround(edit)));
    float lowest = -10, highest = 10;
    for (const KeyVertex& vertex : Mesh(Sample::morph).keys[1].vertices) {
        lowest = std::max(lowest, vertex.position.y);
        highest = std::min(highest, vertex.position.y);
    }
    EXPECT_FLOAT_EQ(lowest, 0.5f);
    EXPECT_FLOAT_EQ(highest, -1.5f);
    for (const int shown : {0, 1}) {
        StateOf(scene, Sample::morph).morphKey1 = shown;
        ASSERT_TRUE(IsDone(AlignKeysOnGround(edit)));
        EXPECT_EQ(FindShownKey(Mesh(Sample::morph)), shown);
    }
}
