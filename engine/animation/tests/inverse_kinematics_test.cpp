#include "engine/animation/inverse_kinematics.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/animation/bone_pose.h"
#include "engine/animation/skeleton_templates.h"

using testing::ElementsAre;

namespace {

Vec3 PositionOf(const Skeleton& skeleton, int bone) {
    BoneChain chain = MakeBoneChain(skeleton, bone);
    ComputePivotBoneMatrix(skeleton, chain);
    return chain.positions[0];
}

int CountTurned(const Skeleton& skeleton) {
    int count = 0;
    for (const Bone& bone : skeleton.bones) {
        count += bone.orientation != Quat() ? 1 : 0;
    }
    return count;
}

} // namespace

TEST(InverseKinematics, HandFollowsTarget) {
    Skeleton skeleton;
    BuildBipedTemplate(skeleton);
    const int hand = 4;
    EXPECT_THAT(MakeBoneChain(skeleton, hand).bones, ElementsAre(4, 3, 2, 1, 0));
    const Vec3 target = PositionOf(skeleton, hand) + Vec3{-4, -8, 2};
    SolveInverseKinematics(skeleton, hand, -0.5f, -1, 0.25f);
    EXPECT_LT(Vec3Length(PositionOf(skeleton, hand) - target), 0.1f);
    EXPECT_EQ(CountTurned(skeleton), 3); // elbow, shoulder and neck

    // It is there now, so nothing moves any more.
    const Skeleton before = skeleton;
    SolveInverseKinematics(skeleton, hand, 0, 0, 0);
    for (int i = 0; i < CountBones(skeleton); i++) {
        EXPECT_EQ(skeleton.bones[i].orientation, before.bones[i].orientation);
    }
}

TEST(InverseKinematics, HandsOfSmallFiguresFollow) {
    constexpr float size = 1e-4f;
    Skeleton skeleton;
    BuildBipedTemplate(skeleton);
    for (Bone& bone : skeleton.bones) {
        bone.pivot = bone.pivot * size;
    }
    const int hand = 4;
    const Vec3 target = PositionOf(skeleton, hand) + Vec3{-4, -8, 2} * size;
    SolveInverseKinematics(skeleton, hand, -0.5f * size, -size, 0.25f * size);
    EXPECT_LT(Vec3Length(PositionOf(skeleton, hand) - target), 0.1f * size);
}

TEST(InverseKinematics, TooShortChains) {
    Skeleton skeleton;
    BuildBipedTemplate(skeleton);
    for (const int bone : {0, 9, -1, 17}) { // the root, its child, and no bones
        SolveInverseKinematics(skeleton, bone, 1, 1, 1);
        EXPECT_EQ(CountTurned(skeleton), 0) << bone;
    }
    // The root's only child is as fixed as the root.
    skeleton.bones[0].children = {16};
    SolveInverseKinematics(skeleton, 8, 1, 1, 1);
    EXPECT_EQ(CountTurned(skeleton), 0);
}

// The chain tells the same as the whole skeleton, where parents and child lists agree.
TEST(InverseKinematics, MatricesOfChain) {
    Skeleton skeleton;
    BuildQuadrupedTemplate(skeleton);
    for (const int bone : {0, 1, 2, 3}) {
        skeleton.bones[bone].euler = {10, 20.0f * static_cast<float>(bone), -30};
        skeleton.bones[bone].scale = {1, 1.5f, 1};
        skeleton.bones[bone].alterationEuler = {5, 0, 0};
    }
    ComputeRestPose(skeleton);
    BoneChain chain = MakeBoneChain(skeleton, 4);
    ComputePivotBoneMatrix(skeleton, chain);
    for (int i = 0; i < 5; i++) {
        EXPECT_EQ(chain.matrices[i], skeleton.boneMatrices[chain.bones[i]]);
    }
}

// Damaged files and half-done edits.
TEST(InverseKinematics, ParentsThatMissTheRoot) {
    Skeleton skeleton;
    BuildBipedTemplate(skeleton);
    skeleton.bones[2].parent = -1;
    EXPECT_THAT(MakeBoneChain(skeleton, 4).bones, ElementsAre(4, 3, 2));
    skeleton.bones[2].parent = 3;
    EXPECT_EQ(MakeBoneChain(skeleton, 4).bones.size(), 17);
    SolveInverseKinematics(skeleton, 4, 1, 1, 1);
}
