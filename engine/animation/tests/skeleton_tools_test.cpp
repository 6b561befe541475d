#include "engine/animation/skeleton_tools.h"

#include <gtest/gtest.h>

#include "engine/animation/bone_pose.h"
#include "engine/animation/skeleton_templates.h"
#include "platform/basics/random.h"

namespace {

// A biped whose pose and first keys turn every bone, by both kinds of rotation.
Skeleton MakeTwistedBiped() {
    Skeleton skeleton;
    BuildBipedTemplate(skeleton);
    RandomGenerator random;
    const auto within = [&](float size) { return size * (2 * NextRandomFraction(random) - 1); };
    const auto twist = [&](BonePose& pose) {
        pose.euler = {within(80), within(80), within(80)};
        QuatFromEulerDegrees(pose.orientation, within(80), within(80), within(80));
        pose.translation = {within(3), within(3), within(3)};
    };
    for (int id = 0; id < CountBones(skeleton); id++) {
        twist(skeleton.bones[id]);
        twist(EditKeyPose(skeleton, 0, id));
        twist(EditKeyPose(skeleton, 1, id));
    }
    return skeleton;
}

void ExpectNear(const Mat4& a, const Mat4& b, float tolerance) {
    for (int i = 0; i < 16; i++) {
        ASSERT_NEAR(a[i], b[i], tolerance) << i;
    }
}

std::vector<Mat4> MatricesOfKey(Skeleton& skeleton, int key) {
    ReadBonesKey(skeleton, key);
    ComputeRestPose(skeleton);
    return skeleton.boneMatrices;
}

} // namespace

TEST(SkeletonTools, ScaleAndMove) {
    Skeleton skeleton;
    BuildBipedTemplate(skeleton);
    ScaleSkeletonHalves(skeleton, {1, 1, 1}, {2, 2, 2});
    EXPECT_FLOAT_EQ(skeleton.bones[1].pivot.y, -1.9f);
    EXPECT_EQ(skeleton.bones[10].pivot, (Vec3{-8, 39, 1.4f}));
    ScaleSkeleton(skeleton, 1, 0.5f, 2);
    EXPECT_EQ(skeleton.bones[10].pivot, (Vec3{-8, 19.5f, 2.8f}));
    TranslateSkeleton(skeleton, 8, 0.5f, 0);
    EXPECT_EQ(skeleton.bones[10].pivot, (Vec3{0, 20, 2.8f}));
}

TEST(SkeletonTools, StretchMovesOnlyChild) {
    Skeleton skeleton;
    BuildBipedTemplate(skeleton);
    Vec3 along = skeleton.bones[11].pivot - skeleton.bones[10].pivot;
    Vec3Normalize(along);
    const Vec3 expected = skeleton.bones[11].pivot + along;
    StretchSingleChildBone(skeleton, 10, 1);
    EXPECT_EQ(skeleton.bones[11].pivot, expected);
    for (const int bone : {1, 4, 17, -1}) { // three children, none, no such bones
        const Vec3 before = skeleton.bones[2].pivot;
        StretchSingleChildBone(skeleton, bone, 1);
        EXPECT_EQ(skeleton.bones[2].pivot, before);
    }
}

// However rotations are expressed, the keys look the same.
TEST(SkeletonTools, ConversionsKeepPoses) {
    for (const auto convert : {ConvertBonesToEulerOnly, ConvertBonesToQuaternionOnly}) {
        Skeleton skeleton = MakeTwistedBiped();
        const std::vector<Mat4> before = MatricesOfKey(skeleton, 1);
        convert(skeleton);
        EXPECT_NE(KeyPose(skeleton, 1, 5).euler == Vec3(),
                  KeyPose(skeleton, 1, 5).orientation == Quat());
        const std::vector<Mat4> after = MatricesOfKey(skeleton, 1);
        for (size_t i = 0; i < before.size(); i++) {
            ExpectNear(before[i], after[i], 1e-3f);
        }
    }
}

// A mesh that was moved into the pose is drawn in each key as the old mesh was.
TEST(SkeletonTools, PoseAsRestKeepsAnimation) {
    Skeleton skeleton = MakeTwistedBiped();
    std::vector<std::vector<Mat4>> before;
    Skeleton copy = skeleton;
    for (const int key : {0, 1, 1023}) {
        before.push_back(MatricesOfKey(copy, key));
    }
    ComputeRestPose(skeleton);
    const std::vector<Mat4> moved = skeleton.boneMatrices;
    ApplyPoseAsRest(skeleton);
    EXPECT_EQ(static_cast<BonePose&>(skeleton.bones[4]), BonePose());
    int i = 0;
    for (const int key : {0, 1, 1023}) {
        const std::vector<Mat4> after = MatricesOfKey(skeleton, key);
        for (size_t bone = 0; bone < after.size(); bone++) {
            Mat4 whole;
            ExpectNear(Mat4Multiply(whole, moved[bone], after[bone]), before[i][bone], 2e-3f);
        }
        i++;
    }
}

TEST(SkeletonTools, LongestKeyTranslations) {
    Skeleton skeleton;
    BuildBipedTemplate(skeleton);
    EditKeyPose(skeleton, 3, 2).translation = {0, -5, 0};
    EditKeyPose(skeleton, 3, 4).translation = {5, 0, 0};
    EditKeyPose(skeleton, 3, 6).translation = {3, 3, 0};
    ComputeKeyMaxTranslations(skeleton);
    EXPECT_EQ(skeleton.keyMaxTranslation[3], (Vec3{0, -5, 0}));
    EXPECT_EQ(skeleton.keyMaxTranslation.at(1023), Vec3());
}
