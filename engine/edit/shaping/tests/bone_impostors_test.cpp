#include "engine/edit/shaping/bone_impostors.h"

#include <cmath>

#include "engine/edit/core/tests/edit_fixture.h"

using BoneImpostors = EditTest;

TEST_F(BoneImpostors, EachDrivenBoneHasItsCards) {
    constexpr int facesPerBone = 8;
    MakeCurrent(scene, Sample::figure);
    const int drivenBones = 2;
    uint16_t& bone = Mesh(Sample::figure).vertices[0].bones[0];
    bone = 60'000; // as in a damaged file
    ASSERT_TRUE(IsDone(CreateBonesStarImpostor(edit, {.size = 128})));
    bone = 0;
    const ObjectRef impostor = *CurrentObject(scene);
    const Object3D& cards = Mesh(impostor);
    EXPECT_EQ(cards.name, "IMPFIGURE");
    EXPECT_EQ(FaceCount(cards), drivenBones * facesPerBone);
    EXPECT_EQ(CountBones(*scene.worldSkeletons[impostor.index]), 3);
    for (const ObjectVertex& vertex : cards.vertices) {
        if (std::abs(vertex.y) > 0.8f) { // where only one of them reaches
            EXPECT_EQ(vertex.bones[0], vertex.y < 0 ? 1 : 0);
        }
    }
    MakeCurrent(scene, Sample::ball);
    EXPECT_EQ(CreateBonesStarImpostor(edit, {}).kind, OutcomeKind::Refused);
}
