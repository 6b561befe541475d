#include "engine/animation/bone_keys.h"

#include <algorithm>
#include <cassert>

#include "engine/animation/animation_claims.h"
#include "engine/animation/skeleton_tools.h"

namespace {

template <typename Edit>
void EditKey(Skeleton& tree, int key, Edit edit) {
    for (int bone = 0; bone < CountBones(tree) && IsBoneKey(key); bone++) {
        edit(EditKeyPose(tree, key, bone), bone);
    }
}

Quat NormalizedProduct(const Quat& left, const Quat& right) {
    Quat product;
    QuatMultiply(left, product, right);
    QuatNormalize(product);
    return product;
}

} // namespace

void ResetBonesTreeKey(Skeleton& tree, int key) {
    if (!KeyPoses(tree, key).empty()) {
        tree.keys[key].clear();
    }
}

void CopyBonesTreeKey(Skeleton& tree, int key, int from) {
    CopyBonesTreeKeys(tree, key, tree, from, 1);
}

void AddBonesTreeKey(Skeleton& tree, int key, int from) {
    EditKey(tree, key, [&](BonePose& pose, int bone) {
        const BonePose added = KeyPose(tree, from, bone);
        pose.orientation = NormalizedProduct(pose.orientation, added.orientation);
        pose.euler += added.euler;
        pose.translation += added.translation;
    });
}

void FoldKeyEulersIntoQuats(Skeleton& tree, int key) {
    EditKey(tree, key, [](BonePose& pose, int) {
        Mat4 eulerMatrix;
        Mat4RotateEulerDegreesVec(eulerMatrix, pose.euler);
        Quat eulerTurn;
        QuatFromMatrix(eulerTurn, eulerMatrix);
        pose.orientation = NormalizedProduct(pose.orientation, eulerTurn);
        pose.euler = {};
    });
}

void FoldKeyQuatsIntoEulers(Skeleton& tree, int key) {
    EditKey(tree, key, [](BonePose& pose, int) {
        pose.euler = QuaternionToEulerDegrees(pose.euler, pose.orientation);
        pose.orientation = {};
    });
}

void CopyBonesTreeKeys(Skeleton& dest, int start, const Skeleton& src, int from, int count) {
    assert(IsSoundSkeleton(dest) && IsSoundSkeleton(src));
    if (!IsBoneKey(start) || !IsBoneKey(from)) {
        return;
    }
    const int room = boneKeyCount - std::max(start, from);
    const int bones = std::min(CountBones(dest), CountBones(src));
    for (int i = 0; i < (count < 0 ? room : std::min(count, room)); i++) {
        // Keys that are at rest on both sides go on taking no memory.
        if (KeyPoses(src, from + i).empty() && KeyPoses(dest, start + i).empty()) {
            continue;
        }
        for (int bone = 0; bone < bones; bone++) {
            const BonePose pose = KeyPose(src, from + i, bone);
            EditKeyPose(dest, start + i, bone) = pose;
        }
    }
}
