#include "engine/animation/bone_pose.h"

#include <gtest/gtest.h>

namespace {

void ExpectNear(const Vec3& a, const Vec3& b, float tolerance, int bone) {
    EXPECT_NEAR(a.x, b.x, tolerance) << bone;
    EXPECT_NEAR(a.y, b.y, tolerance) << bone;
    EXPECT_NEAR(a.z, b.z, tolerance) << bone;
}

// A chain with six keys that differ in everything.
Skeleton MakeChain(int count) {
    Skeleton skeleton;
    for (int i = 0; i < count; i++) {
        InitBone(skeleton, i - 1, i).pivot = {static_cast<float>(i), 0.5f, -1};
    }
    for (int i = 0; i + 1 < count; i++) {
        AddChildBone(skeleton.bones[i], i + 1);
    }
    for (int key = 0; key < 6; key++) {
        for (int i = 0; i < count; i++) {
            const float value = static_cast<float>(key * 7 + i * 3 + 1);
            BonePose& pose = EditKeyPose(skeleton, key, i);
            pose.euler = {value, -2 * value, 3 * value};
            pose.translation = {value / 2, value, -value};
            pose.scale = {1 + value / 10, 1, 2};
            QuatFromEulerDegrees(pose.orientation, 4 * value, value, -2 * value);
        }
    }
    skeleton.root = 0;
    return skeleton;
}

Vec3 Mix(const Vec3& a, const Vec3& b, float t) {
    return a + (b - a) * t;
}

BonePose Mix(const BonePose& a, const BonePose& b, float t) {
    BonePose mixed;
    mixed.euler = Mix(a.euler, b.euler, t);
    mixed.translation = Mix(a.translation, b.translation, t);
    mixed.scale = Mix(a.scale, b.scale, t);
    QuatSlerp(mixed.orientation, a.orientation, b.orientation, t);
    return mixed;
}

void ExpectPose(const BonePose& pose, const BonePose& expected, int bone) {
    ExpectNear(pose.euler, expected.euler, 1e-4f, bone);
    ExpectNear(pose.translation, expected.translation, 1e-4f, bone);
    ExpectNear(pose.scale, expected.scale, 1e-5f, bone);
    EXPECT_NEAR(QuatDot(pose.orientation, expected.orientation), 1, 1e-5f) << bone;
}

} // namespace

TEST(BonePose, BetweenKeys) {
    for (const int count : {1, 4, 6}) {
        Skeleton skeleton = MakeChain(count);
        const auto key = [&](int k, int bone) { return KeyPose(skeleton, k, bone); };

        InterpolateBonesKeys(skeleton, 1, 3, 0.25f);
        for (int i = 0; i < count; i++) {
            ExpectPose(skeleton.bones[i], Mix(key(1, i), key(3, i), 0.25f), i);
        }
        InterpolateBonesTwoKeys(skeleton, 1, 3, 0.25f, 4, 2, 0.5f, 0.7f);
        for (int i = 0; i < count; i++) {
            ExpectPose(skeleton.bones[i],
                       Mix(Mix(key(1, i), key(3, i), 0.25f), Mix(key(4, i), key(2, i), 0.5f), 0.7f),
                       i);
        }
        // Half of the way to a key that doesn't exist, which is at rest.
        InterpolateBonesKeys(skeleton, 5, 1024, 0.5f);
        for (int i = 0; i < count; i++) {
            ExpectPose(skeleton.bones[i], Mix(key(5, i), BonePose(), 0.5f), i);
        }
    }
}

TEST(BonePose, StoredKeysComeBack) {
    Skeleton skeleton = MakeChain(3);
    ReadBonesKey(skeleton, 4);
    const BonePose pose = skeleton.bones[2];
    EXPECT_EQ(pose, KeyPose(skeleton, 4, 2));
    EXPECT_TRUE(StoreBonesKey(skeleton, 1023));
    ReadBonesKey(skeleton, 0);
    ReadBonesKey(skeleton, 1023);
    EXPECT_EQ(static_cast<BonePose&>(skeleton.bones[2]), pose);
    EXPECT_FALSE(StoreBonesKey(skeleton, 1024));
    EXPECT_FALSE(StoreBonesKey(skeleton, -1));
}

TEST(BonePose, AlterationSwingsOncePerPeriod) {
    struct Case {
        int modulo, key;
        float t, share; // of the amplitude
    };
    for (const Case& c : {Case{1, 0, 0.5f, 1}, Case{1, 0, 0, 0}, Case{4, 2, 0, 1},
                          Case{4, 5, 0, 0.70710678f}, Case{2, -1, 0, 1}}) {
        Skeleton skeleton = MakeChain(1);
        skeleton.bones[0].alteration = {10, 0, -20};
        skeleton.bones[0].alterationModulo = c.modulo;
        InterpolateBonesKeys(skeleton, c.key, c.key, c.t);
        ExpectNear(skeleton.bones[0].alterationEuler, Vec3{10, 0, -20} * c.share, 1e-4f, c.key);
        ResetBonePoseOffsets(skeleton);
        EXPECT_EQ(skeleton.bones[0].alterationEuler, Vec3());
    }
}

// Against the steps one by one.
TEST(BonePose, MatricesOfChain) {
    Skeleton skeleton = MakeChain(5);
    ReadBonesKey(skeleton, 2);
    skeleton.bones[1].alterationEuler = {30, -50, 70};
    skeleton.bones[3].euler = {};
    Mat4 placement;
    Mat4RotateEulerDegrees(placement, 10, 20, 30);
    Mat4Translate(placement, 1, 2, 3);
    ComputeBoneMatrices(skeleton, placement, skeleton.root);

    Mat4 parent = placement;
    for (int i = 0; i < 5; i++) {
        const Bone& bone = skeleton.bones[i];
        Mat4 m;
        Mat4TranslateVec(m, -bone.pivot);
        Mat4ScaleVec(m, bone.scale);
        Mat4RotateEulerDegreesVec(m, bone.euler);
        Mat4RotateEulerDegreesVec(m, bone.alterationEuler);
        Mat4RotateQuat(m, bone.orientation);
        Mat4TranslateVec(m, bone.pivot);
        Mat4TranslateVec(m, bone.translation);
        Mat4PostMultiply(m, parent);
        for (int k = 0; k < 16; k++) {
            EXPECT_NEAR(skeleton.boneMatrices[i][k], m[k], 1e-5f * (1 + std::fabs(m[k]) * 20))
                << i << " " << k;
        }
        parent = skeleton.boneMatrices[i];
    }

    // A branch under a matrix of its own skeleton; the others stay.
    const Mat4 third = skeleton.boneMatrices[2], fourth = skeleton.boneMatrices[3];
    ComputeBoneMatrices(skeleton, skeleton.boneMatrices[2], 3);
    EXPECT_EQ(skeleton.boneMatrices[2], third);
    EXPECT_EQ(skeleton.boneMatrices[3], fourth);
}

TEST(BonePose, ScalesAboutPivot) {
    Skeleton skeleton;
    Bone& bone = InitBone(skeleton, -1, 0);
    bone.pivot = {1, 0, 0};
    bone.scale = {2, 2, 2};
    skeleton.root = 0;
    ComputeRestPose(skeleton);
    Vec3 moved;
    EXPECT_EQ(TransformPointByMatrix(moved, {2, 0, 0}, skeleton.boneMatrices[0]), (Vec3{3, 0, 0}));
}
