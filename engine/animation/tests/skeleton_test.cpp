#include "engine/animation/skeleton.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/animation/tests/bone_fixtures.h"

using testing::ElementsAre;

TEST(Skeleton, EmptyTree) {
    Skeleton skeleton;
    std::vector<int> newIds;
    EXPECT_EQ(CountBones(skeleton), 0);
    EXPECT_EQ(FindBoneById(skeleton, 0), nullptr);
    EXPECT_EQ(FindBoneByName(skeleton, skeleton.root, "node0"), -1);
    EXPECT_TRUE(CollectSkeletonBones(skeleton, skeleton.root).empty());
    EXPECT_EQ(ComputePivotExtents(skeleton, skeleton.root).largest, Vec3());
    EXPECT_FALSE(RenumberBones(skeleton, newIds));
}

TEST(Skeleton, ChildLists) {
    Bone bone;
    for (int i = 0; i < maximumBoneChildren; i++) {
        EXPECT_TRUE(AddChildBone(bone, i));
    }
    EXPECT_FALSE(AddChildBone(bone, maximumBoneChildren));
    bone.children = {1, 2, 3};
    EXPECT_FALSE(AddChildBone(bone, 2));
    EXPECT_TRUE(RemoveChildBone(bone, 1));
    EXPECT_THAT(bone.children, ElementsAre(3, 2));
    EXPECT_FALSE(RemoveChildBone(bone, 1));
}

// Damaged files and half-done edits leave loops, bones with two parents and ids of no bone.
TEST(Skeleton, WalkVisitsEachBoneOnce) {
    Skeleton skeleton = MakeTree({{2, 1}, {3}, {3}, {}});
    EXPECT_THAT(CollectSkeletonBones(skeleton, 0), ElementsAre(0, 2, 3, 1));
    skeleton.bones[3].children = {0, 1, 3, 7, -1};
    EXPECT_THAT(CollectSkeletonBones(skeleton, 0), ElementsAre(0, 2, 3, 1));
    EXPECT_THAT(CollectSkeletonBones(skeleton, 3), ElementsAre(3, 1));
}

TEST(Skeleton, LastNameWins) {
    Skeleton skeleton = MakeTree({{1, 2, 3}, {}, {4}, {}, {}});
    skeleton.bones[1].name = skeleton.bones[2].name = skeleton.bones[4].name = "head";
    EXPECT_EQ(FindBoneByName(skeleton, 0, "head"), 2);
    EXPECT_EQ(FindBoneByName(skeleton, 0, "Head"), -1);
    EXPECT_EQ(FindBoneByName(skeleton, 4, "head"), 4);
}

TEST(Skeleton, PivotExtents) {
    Skeleton skeleton = MakeTree({{1, 2}, {}, {}});
    skeleton.bones[0].pivot = {0, 3e7f, -5};
    skeleton.bones[1].pivot = {4, 2e7f, -7};
    skeleton.bones[2].pivot = {-4, 4e7f, -6};
    const PivotExtents extents = ComputePivotExtents(skeleton, 0);
    EXPECT_EQ(extents.smallest, (Vec3{-4, 2e7f, -7}));
    EXPECT_EQ(extents.largest, (Vec3{4, 4e7f, -5}));
}

TEST(Skeleton, RenumberingClosesGaps) {
    Skeleton skeleton = MakeTree({{5, 1}, {}, {1}, {}, {}, {}});
    skeleton.bones[5].pivot.x = 5;
    skeleton.bones[1].parent = 2;
    skeleton.presetMatrices[5][12] = 5;
    EditKeyPose(skeleton, 1, 5).euler.x = 5;
    std::vector<int> newIds;
    EXPECT_TRUE(RenumberBones(skeleton, newIds));
    EXPECT_THAT(newIds, ElementsAre(0, 1, -1, -1, -1, 2));
    EXPECT_THAT(skeleton.bones[0].children, ElementsAre(2, 1));
    EXPECT_EQ(skeleton.bones[2].pivot.x, 5);
    EXPECT_EQ(skeleton.presetMatrices[2][12], 5);
    EXPECT_EQ(KeyPose(skeleton, 1, 2).euler.x, 5);
    EXPECT_EQ(skeleton.bones[1].parent, 0); // its parent was dropped
    EXPECT_FALSE(RenumberBones(skeleton, newIds));
}

TEST(Skeleton, KeysThatDontExistAreAtRest) {
    Skeleton skeleton = MakeTree({{1}, {}});
    EditKeyPose(skeleton, 2, 0).euler.x = 7;
    EXPECT_EQ(KeyPose(skeleton, 2, 0).euler.x, 7);
    for (const int key : {-1, 0, 1, 3, 1023, 1024, 1 << 30}) {
        EXPECT_EQ(KeyPose(skeleton, key, 0), BonePose()) << key;
    }
    for (const int bone : {-1, 1, 2, 4096}) {
        EXPECT_EQ(KeyPose(skeleton, 2, bone), BonePose()) << bone;
    }
    InitBone(skeleton, -1, 0); // a new bone has no past
    EXPECT_EQ(KeyPose(skeleton, 2, 0), BonePose());
}
