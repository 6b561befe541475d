#include "engine/animation/skeleton_templates.h"

#include <gtest/gtest.h>

// Every bone hangs in the tree once, and the feet touch the ground.
TEST(SkeletonTemplates, WholeTrees) {
    for (const auto build : {BuildBipedTemplate, BuildQuadrupedTemplate}) {
        Skeleton skeleton;
        InitBone(skeleton, -1, 40);
        build(skeleton);
        EXPECT_EQ(CountBones(skeleton), 17);
        EXPECT_EQ(CollectSkeletonBones(skeleton, skeleton.root).size(), 17);
        EXPECT_EQ(ComputePivotExtents(skeleton, skeleton.root).largest.y, 30);
        EXPECT_EQ(skeleton.boneMatrices.size(), 17);
        EXPECT_EQ(skeleton.presetMatrices.size(), 17);
    }
}

TEST(SkeletonTemplates, Biped) {
    Skeleton skeleton;
    BuildBipedTemplate(skeleton);
    EXPECT_EQ(skeleton.bones[skeleton.root].name, "basin");
    EXPECT_EQ(FindBoneByName(skeleton, skeleton.root, "L_knee"), 13);
    EXPECT_EQ(ComputePivotExtents(skeleton, skeleton.root).smallest.y, -4);
}
