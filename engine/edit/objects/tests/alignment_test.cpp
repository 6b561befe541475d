#include "engine/edit/objects/alignment.h"

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object_bounds.h"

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

    scene.selectedObjectIndex[1] = Sample::morph.index;
    Mesh(Sample::morph).ry = 90;
    const auto lowest = [&](ObjectRef object) {
        return ComputeObjectWorldBounds(Mesh(object)).min;
    };
    const Vec3 before = lowest(Sample::morph);
    ASSERT_TRUE(IsDone(AlignSecondObject(edit, {.axis = 0})));
    EXPECT_NEAR(lowest(Sample::morph).x, lowest(Sample::block).x, 1e-4);
    EXPECT_NEAR(lowest(Sample::morph).z, before.z, 1e-4) << "along the world's axis alone";

    // Added objects move as a whole, as others may show their shape.
    MakeCurrent(scene, Sample::crate);
    MakeCurrent(scene, Sample::flag);
    const Vec3 vertex = Position(Mesh(Sample::crate).vertices[0]);
    ASSERT_TRUE(IsDone(AlignSecondObject(edit, {.axis = 2})));
    EXPECT_NEAR(lowest(Sample::crate).z, lowest(Sample::flag).z, 1e-4);
    EXPECT_EQ(Position(Mesh(Sample::crate).vertices[0]), vertex);

    scene.multiSelectMode = true;
    EXPECT_EQ(AlignSecondObject(edit, {}).kind, OutcomeKind::Refused);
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
}
