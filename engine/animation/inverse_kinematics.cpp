#include "engine/animation/inverse_kinematics.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/animation/bone_pose.h"
#include "engine/mesh/mesh_claims.h"

namespace {

// Each bone's matrix is its own, as localMatrix(bone) gives it, and then its parent's.
template <typename LocalMatrix>
void ComputeChain(const Skeleton& skeleton, BoneChain& chain, LocalMatrix localMatrix) {
    assert(AreBelow(chain.bones, CountBones(skeleton)));
    const int count = static_cast<int>(chain.bones.size());
    chain.matrices.resize(count);
    chain.positions.resize(count);
    Mat4 parent;
    for (int i = count - 1; i >= 0; i--) {
        const Bone& bone = skeleton.bones[chain.bones[i]];
        Mat4Multiply(chain.matrices[i], localMatrix(bone, i == count - 1), parent);
        TransformPointByMatrix(chain.positions[i], bone.pivot, chain.matrices[i]);
        parent = chain.matrices[i];
    }
}

// A small step of the turn by these radians about x, y and z.
void TurnStep(Quat& q, const Vec3& turn) {
    Quat change;
    QuatMultiply({0, turn.x, turn.y, turn.z}, change, q);
    q = {q.w + change.w / 2, q.x + change.x / 2, q.y + change.y / 2, q.z + change.z / 2};
    QuatNormalize(q);
}

} // namespace

BoneChain MakeBoneChain(const Skeleton& skeleton, int bone) {
    BoneChain chain;
    // Parents that go round in a circle end the chain too.
    while (FindBoneById(skeleton, bone) != nullptr && chain.bones.size() < skeleton.bones.size()) {
        chain.bones.push_back(bone);
        bone = bone == skeleton.root ? -1 : skeleton.bones[bone].parent;
    }
    return chain;
}

void ComputePivotBoneMatrix(const Skeleton& skeleton, BoneChain& chain) {
    ComputeChain(skeleton, chain, [](const Bone& bone, bool) {
        return BonePoseMatrix(bone, bone.pivot, bone.alterationEuler);
    });
}

void ComputeChainPositions(const Skeleton& skeleton, BoneChain& chain) {
    ComputeChain(skeleton, chain, [](const Bone& bone, bool isRoot) {
        if (isRoot) {
            return Mat4();
        }
        BonePose pose = bone;
        pose.scale = {1, 1, 1};
        return BonePoseMatrix(pose, bone.pivot);
    });
}

void SolveInverseKinematics(Skeleton& skeleton, int bone, float dx, float dy, float dz) {
    constexpr int passes = 10;
    constexpr float smallest = 0.001f; // in units and radians
    BoneChain chain = MakeBoneChain(skeleton, bone);
    const int length = static_cast<int>(chain.bones.size());
    if (length < 3) {
        return;
    }
    ComputeChainPositions(skeleton, chain);
    const Vec3 target = chain.positions[0] + Vec3{dx, dy, dz} * 8;
    const bool oneChild = skeleton.bones[chain.bones.back()].children.size() == 1;
    const int lastJoint = length - (oneChild ? 3 : 2);
    // Small figures take small steps.
    const float reach = Vec3Length(chain.positions[0] - chain.positions[lastJoint]);
    const float near = smallest * std::min(reach, 1.0f);
    for (int pass = 0; pass < passes; pass++) {
        for (int joint = 1; joint <= lastJoint; joint++) {
            Vec3 toTarget = target - chain.positions[joint];
            Vec3 toBone = chain.positions[0] - chain.positions[joint];
            Vec3 axis = Cross(toTarget, toBone);
            Vec3Normalize(toTarget);
            Vec3Normalize(toBone);
            Vec3Normalize(axis);
            const float angle = std::acos(Vec3Dot(toTarget, toBone));
            // An angle that is no number, from a rounded product above 1, is small too.
            if (!(Vec3Length(target - chain.positions[0]) > near) || !(angle > smallest)) {
                continue;
            }
            TurnStep(skeleton.bones[chain.bones[joint]].orientation, axis * -angle);
            ComputeChainPositions(skeleton, chain);
        }
    }
}
