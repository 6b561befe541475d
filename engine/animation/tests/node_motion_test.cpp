#include "engine/animation/node_motion.h"

#include <gtest/gtest.h>

#include "engine/animation/tests/bone_fixtures.h"

TEST(NodeMotion, ASwingGrowsTowardsTheEndOfTheChain) {
    Skeleton tree = MakeTree({{1}, {}});
    SwingChain(tree, 0, {.axis = 1, .firstKey = 10, .period = 4, .amplitude = 90});
    EXPECT_NEAR(KeyPose(tree, 11, 0).euler.y, 45, 1e-3f);
    EXPECT_NEAR(KeyPose(tree, 11, 1).euler.y, 90, 1e-3f);
    EXPECT_NEAR(KeyPose(tree, 13, 1).euler.y, -90, 1e-3f);
    EXPECT_EQ(KeyPose(tree, 14, 1), BonePose());
    SwingChain(tree, 1, {.swing = Swing::Wing, .firstKey = 1022}); // a single bone, over the end
    EXPECT_EQ(tree.keys.size(), 1024u);
}

TEST(NodeMotion, TwistingBackRestoresTheBones) {
    Skeleton tree = MakeTree({{1}, {2}, {}});
    EditKeyPose(tree, 1020, 1).euler.x = 10;
    TwistNode(tree, 1, {10, 0, 0}, 1020);
    EXPECT_NE(tree.bones[1].orientation, Quat());
    EXPECT_NE(KeyPose(tree, 1023, 2).orientation, Quat());
    EXPECT_NE(KeyPose(tree, 1023, 0).orientation, Quat());
    TwistNode(tree, 1, {-10, 0, 0}, 1020);
    for (int bone = 0; bone < 3; bone++) {
        EXPECT_NEAR(KeyPose(tree, 1023, bone).orientation.w, 1, 1e-5f);
    }
}

// The head of a walking figure moves along x; its hair hangs down (+y) and stays behind.
TEST(NodeMotion, HairTrailsBehind) {
    Skeleton tree = MakeTree({{1}, {2}, {3}, {}});
    tree.boneMatrices.resize(4);
    for (int bone = 1; bone < 4; bone++) {
        tree.bones[bone].pivot.y = static_cast<float>(bone);
    }
    for (int key = 0; key < 8; key++) {
        EditKeyPose(tree, key, 0).translation.x = key < 4 ? 0.5f * static_cast<float>(key) : 2;
    }
    EXPECT_FALSE(AnimateLikeHair(tree, 0, 0, 8));
    ASSERT_TRUE(AnimateLikeHair(tree, 1, 0, 8));
    EXPECT_NE(KeyPose(tree, 2, 2).orientation, Quat());
    EXPECT_EQ(KeyPose(tree, 2, 0).orientation, Quat());
    EXPECT_EQ(KeyPose(tree, 8, 2).orientation, Quat());
}
