#include "engine/animation/gait.h"

#include <gtest/gtest.h>

#include "engine/animation/bone_pose.h"
#include "engine/animation/skeleton_templates.h"
#include "engine/animation/skeleton_tools.h"

namespace {

// The biped's bones.
constexpr int basin = 0, elbowL = 3, elbowR = 6, hipR = 9, kneeR = 10, hipL = 12, kneeL = 13,
              footL = 14;

GaitOptions MakeOptions(Gait gait, int poseCount) {
    GaitOptions options = {.gait = gait, .poseCount = poseCount, .stepLength = 17};
    options.elbowL = elbowL;
    options.elbowR = elbowR;
    options.kneeL = kneeL;
    options.kneeR = kneeR;
    return options;
}

} // namespace

// A step of half the height: the thigh swings atan(0.5) = 26.57 degrees either way.
TEST(Gait, WalkOfBiped) {
    Skeleton skeleton;
    BuildBipedTemplate(skeleton);
    EditKeyPose(skeleton, 2, hipL).scale = {2, 2, 2};
    ASSERT_EQ(GenerateGaitPoses(skeleton, MakeOptions(Gait::WalkBiped, 4)), GaitResult::Done);
    const float expected[] = {13.28f, 0, -13.28f, -26.57f, -13.28f, 0, 13.28f, 26.57f};
    for (int key = 0; key < 8; key++) {
        EXPECT_NEAR(KeyPose(skeleton, key, hipL).euler.x, expected[key], 0.01f) << key;
        EXPECT_NEAR(KeyPose(skeleton, key, hipR).euler.x, -expected[key], 0.01f) << key;
        // One leg after the other is bent.
        EXPECT_EQ(KeyPose(skeleton, key, kneeL).euler.x > 0.01f, key < 3) << key;
        EXPECT_EQ(KeyPose(skeleton, key, kneeR).euler.x > 0.01f, key >= 4 && key < 7) << key;
        EXPECT_LE(KeyPose(skeleton, key, basin).translation.y, 0) << key;
    }
    // Turning the keys by one left the scales where they were.
    EXPECT_EQ(KeyPose(skeleton, 2, hipL).scale.x, 2);
    EXPECT_EQ(KeyPose(skeleton, 1, hipL).scale.x, 1);
}

// One that looks along x swings its limbs about z.
TEST(Gait, TurnedSkeleton) {
    Skeleton skeleton;
    BuildBipedTemplate(skeleton);
    for (Bone& bone : skeleton.bones) {
        bone.pivot = {bone.pivot.z, bone.pivot.y, -bone.pivot.x};
    }
    ASSERT_EQ(GenerateGaitPoses(skeleton, MakeOptions(Gait::WalkBiped, 4)), GaitResult::Done);
    EXPECT_EQ(KeyPose(skeleton, 7, hipL).euler.x, 0);
    EXPECT_NEAR(KeyPose(skeleton, 7, hipL).euler.z, -26.57f, 0.01f);
}

TEST(Gait, EveryGaitMovesTheLegsInItsKeysOnly) {
    for (const Gait gait : {Gait::WalkBiped, Gait::WalkQuadruped, Gait::RunQuadruped,
                            Gait::RunBiped, Gait::JumpBiped}) {
        Skeleton skeleton;
        BuildQuadrupedTemplate(skeleton);
        GaitOptions options = MakeOptions(gait, 5);
        options.firstKey = 100;
        ASSERT_EQ(GenerateGaitPoses(skeleton, options), GaitResult::Done);
        const int end = gait == Gait::JumpBiped ? 105 : 110;
        float least = 0, most = 0;
        for (int key = 0; key < boneKeyCount; key++) {
            const float angle = KeyPose(skeleton, key, hipL).euler.x;
            least = std::min(least, angle);
            most = std::max(most, angle);
            if (key < 100 || key >= end) {
                ASSERT_EQ(KeyPose(skeleton, key, hipL), BonePose()) << key;
            }
        }
        EXPECT_GT(most - least, 5) << static_cast<int>(gait);
    }
}

TEST(Gait, JumpStartsAndEndsOnTheGround) {
    Skeleton skeleton;
    BuildBipedTemplate(skeleton);
    ASSERT_EQ(GenerateGaitPoses(skeleton, MakeOptions(Gait::JumpBiped, 10)), GaitResult::Done);
    const auto footHeight = [&](int key) {
        ReadBonesKey(skeleton, key);
        ComputeRestPose(skeleton);
        Vec3 foot;
        return TransformPointByMatrix(foot, skeleton.bones[footL].pivot,
                                      skeleton.boneMatrices[footL])
            .y;
    };
    EXPECT_NEAR(footHeight(0), 30, 1);
    EXPECT_LT(footHeight(3), 15); // up is -y
    EXPECT_NEAR(footHeight(9), 30, 1);
    EXPECT_EQ(KeyPose(skeleton, 5, hipL).euler.x, 0);
}

TEST(Gait, WritesNothingWhenRefused) {
    Skeleton skeleton;
    BuildBipedTemplate(skeleton);
    GaitOptions negative = MakeOptions(Gait::WalkBiped, 4), none = negative, limbs = negative,
                late = negative, many = negative, jump = MakeOptions(Gait::JumpBiped, 1025);
    negative.stepLength = -1;
    none.poseCount = 0;
    limbs.kneeL = 17;
    late.firstKey = 1017;
    many.poseCount = 1 << 30;
    EXPECT_EQ(GenerateGaitPoses(skeleton, negative), GaitResult::NothingToDo);
    EXPECT_EQ(GenerateGaitPoses(skeleton, none), GaitResult::NothingToDo);
    EXPECT_EQ(GenerateGaitPoses(skeleton, limbs), GaitResult::NoSuchLimbs);
    EXPECT_EQ(GenerateGaitPoses(skeleton, late), GaitResult::KeysBeyondEnd);
    EXPECT_EQ(GenerateGaitPoses(skeleton, many), GaitResult::KeysBeyondEnd);
    EXPECT_EQ(GenerateGaitPoses(skeleton, jump), GaitResult::KeysBeyondEnd);
    ScaleSkeleton(skeleton, 1, 0, 1);
    EXPECT_EQ(GenerateGaitPoses(skeleton, MakeOptions(Gait::WalkBiped, 4)), GaitResult::NoHeight);
    EXPECT_TRUE(skeleton.keys.empty());

    Skeleton empty;
    EXPECT_EQ(GenerateGaitPoses(empty, MakeOptions(Gait::WalkBiped, 4)), GaitResult::NoSuchLimbs);
}

// Limbs that are missing are left out.
TEST(Gait, PlainChain) {
    for (const Gait gait : {Gait::WalkBiped, Gait::RunBiped, Gait::JumpBiped}) {
        Skeleton skeleton;
        InitBone(skeleton, -1, 0).children = {1};
        InitBone(skeleton, 0, 1).pivot.y = 5;
        skeleton.root = 0;
        GaitOptions options = MakeOptions(gait, 3);
        options.elbowL = options.elbowR = options.kneeL = 0;
        options.kneeR = 1;
        EXPECT_EQ(GenerateGaitPoses(skeleton, options), GaitResult::Done);
    }
}
