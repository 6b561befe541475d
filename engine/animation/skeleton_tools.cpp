#include "engine/animation/skeleton_tools.h"

#include <cassert>

#include "engine/animation/animation_claims.h"
#include "engine/animation/bone_pose.h"

namespace {

Vec3 Scaled(const Vec3& v, const Vec3& factors) {
    return {v.x * factors.x, v.y * factors.y, v.z * factors.z};
}

Mat4 RotationOf(const Vec3& eulers, const Quat& q) {
    Mat4 m;
    Mat4RotateEulerDegreesVec(m, eulers);
    Mat4RotateQuat(m, q);
    return m;
}

Vec3 EulersOf(const Mat4& rotation) {
    Vec3 degrees;
    Mat4ToEulerDegrees(rotation, degrees.x, degrees.y, degrees.z);
    return degrees;
}

// Calls change(pose) for the current pose of each bone and for all that is stored in keys.
template <typename Change>
void ChangePoses(Skeleton& skeleton, Change change) {
    assert(IsSoundSkeleton(skeleton));
    for (Bone& bone : skeleton.bones) {
        change(bone);
    }
    for (std::vector<BonePose>& poses : skeleton.keys) {
        for (BonePose& pose : poses) {
            change(pose);
        }
    }
}

} // namespace

// ---- Pivots

void ScaleSkeleton(Skeleton& skeleton, float sx, float sy, float sz) {
    ScaleSkeletonHalves(skeleton, {sx, sy, sz}, {sx, sy, sz});
}

void ScaleSkeletonHalves(Skeleton& skeleton, const Vec3& upper, const Vec3& lower) {
    for (Bone& bone : skeleton.bones) {
        bone.pivot = Scaled(bone.pivot, bone.pivot.y > 0 ? lower : upper);
    }
}

void TranslateSkeleton(Skeleton& skeleton, float dx, float dy, float dz) {
    TranslateBoneSubtree(skeleton, skeleton.root, dx, dy, dz);
}

void TranslateBoneSubtree(Skeleton& skeleton, int bone, float dx, float dy, float dz) {
    WalkBones(skeleton, bone, [&](int id, int) { skeleton.bones[id].pivot += {dx, dy, dz}; });
}

void StretchSingleChildBone(Skeleton& skeleton, int bone, float amount) {
    const Bone* parent = FindBoneById(skeleton, bone);
    if (parent == nullptr || parent->children.size() != 1) {
        return;
    }
    const int child = parent->children[0];
    Vec3 direction = skeleton.bones[child].pivot - parent->pivot;
    Vec3Normalize(direction);
    direction *= amount;
    TranslateBoneSubtree(skeleton, child, direction.x, direction.y, direction.z);
}

// ---- Rotations

Vec3 QuaternionToEulerDegrees(const Vec3& eulers, const Quat& q) {
    return EulersOf(RotationOf(eulers, q));
}

void ConvertBonesToEulerOnly(Skeleton& skeleton) {
    ChangePoses(skeleton, [](BonePose& pose) {
        if (pose.orientation != Quat()) {
            pose.euler = QuaternionToEulerDegrees(pose.euler, pose.orientation);
            pose.orientation = {};
        }
    });
}

void ConvertBonesToQuaternionOnly(Skeleton& skeleton) {
    ChangePoses(skeleton, [](BonePose& pose) {
        const Quat orientation = pose.orientation;
        Quat turn;
        QuatFromEulerDegrees(turn, pose.euler.x, pose.euler.y, pose.euler.z);
        QuatMultiply(orientation, pose.orientation, turn);
        QuatNormalize(pose.orientation);
        pose.euler = {};
    });
}

// ---- Keys

void ApplyPoseAsRest(Skeleton& skeleton) {
    assert(IsSoundSkeleton(skeleton));
    ComputeRestPose(skeleton);
    // How the current pose turns the space that each bone's own rotation and translation are in,
    // which is its parent's.
    std::vector<Mat4> turns(skeleton.bones.size());
    WalkBones(skeleton, skeleton.root, [&](int id, int parent) {
        if (parent != -1) {
            const Bone& bone = skeleton.bones[parent];
            Mat4Multiply(turns[id], RotationOf(bone.euler, bone.orientation), turns[parent]);
        }
    });

    for (int id = 0; id < CountBones(skeleton); id++) {
        Bone& bone = skeleton.bones[id];
        const Mat4& turn = turns[id];
        Mat4 back, poseBack, before;
        Mat4Transpose(back, turn);
        Mat4Transpose(poseBack, RotationOf(bone.euler, bone.orientation));
        Mat4Multiply(before, back, poseBack);
        for (int key = 0; key < boneKeyCount; key++) {
            BonePose pose = KeyPose(skeleton, key, id);
            Mat4 rotation = before;
            Mat4PostMultiply(rotation, RotationOf(pose.euler, pose.orientation));
            Mat4PostMultiply(rotation, turn);
            pose.euler = EulersOf(rotation);
            pose.orientation = {};
            TransformPointByMatrix(pose.translation, pose.translation - bone.translation, turn);
            if (pose != KeyPose(skeleton, key, id)) {
                EditKeyPose(skeleton, key, id) = pose;
            }
        }
        const Vec3 pivot = bone.pivot;
        TransformPointByMatrix(bone.pivot, pivot, skeleton.boneMatrices[id]);
    }
    for (Bone& bone : skeleton.bones) {
        static_cast<BonePose&>(bone) = {};
    }
}

void ComputeKeyMaxTranslations(Skeleton& skeleton) {
    skeleton.keyMaxTranslation.assign(boneKeyCount, {});
    for (size_t key = 0; key < skeleton.keys.size(); key++) {
        Vec3& longest = skeleton.keyMaxTranslation[key];
        for (const BonePose& pose : skeleton.keys[key]) {
            if (Vec3LengthSquared(pose.translation) > Vec3LengthSquared(longest)) {
                longest = pose.translation;
            }
        }
    }
}
