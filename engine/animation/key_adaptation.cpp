#include "engine/animation/key_adaptation.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>

#include "engine/animation/bone_pose.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"

namespace {

Mat4 TurnOf(const BonePose& pose) {
    Mat4 turn;
    Mat4RotateEulerDegreesVec(turn, pose.euler);
    Mat4RotateQuat(turn, pose.orientation);
    return turn;
}

void SetTurn(BonePose& pose, const Mat4& turn) {
    pose.euler = {};
    QuatFromMatrix(pose.orientation, turn);
    QuatNormalize(pose.orientation);
}

KeySpan From(int first) {
    return {first, boneKeyCount};
}

void PasteTurn(BonePose& pose, const BoneTurn& turn) {
    pose.euler = turn.euler;
    pose.orientation = turn.orientation;
}

float LowestJoint(const Skeleton& tree, bool posed) {
    float lowest = std::numeric_limits<float>::lowest();
    WalkBones(tree, tree.root, [&](int bone, int) {
        const Vec3& pivot = tree.bones[bone].pivot;
        lowest = std::max(lowest, posed ? Transformed(pivot, tree.boneMatrices[bone]).y : pivot.y);
    });
    return lowest;
}

} // namespace

void FixNode(Skeleton& tree, int node, int first, const FixedParts& parts) {
    ChangeNodeKeys(tree, node, From(first), [&](BonePose& key) {
        const BonePose& pose = tree.bones[node];
        if (parts.turns) {
            PasteTurn(key, {pose.euler, pose.orientation});
        }
        key.translation = {parts.x ? pose.translation.x : key.translation.x,
                           parts.y ? pose.translation.y : key.translation.y,
                           parts.z ? pose.translation.z : key.translation.z};
    });
}

void AdaptNodeTurns(Skeleton& tree, int node, int first) {
    ApplyPoseDifference(tree, node, first, From(first), false);
    ReadBonesKey(tree, first);
}

void ApplyPoseDifference(Skeleton& tree, int node, int referenceKey, KeySpan range,
                         bool withTranslation) {
    const Bone* bone = FindBoneById(tree, node);
    if (bone == nullptr || !IsBoneKey(referenceKey)) {
        return;
    }
    const BonePose reference = KeyPose(tree, referenceKey, node);
    Mat4 back, difference;
    Mat4Inverse(back, TurnOf(reference));
    Mat4Multiply(difference, back, TurnOf(*bone));
    const Vec3 offset = bone->translation - reference.translation;
    ChangeNodeKeys(tree, node, range, [&](BonePose& key) {
        Mat4 turn;
        SetTurn(key, Mat4Multiply(turn, TurnOf(key), difference));
        key.translation += withTranslation ? offset : Vec3();
    });
}

void TakeTranslationFromKeys(Skeleton& tree, int node, int first) {
    if (Bone* bone = FindBoneById(tree, node)) {
        const Vec3 taken = std::exchange(bone->translation, {});
        ChangeNodeKeys(tree, node, From(first), [&](BonePose& key) { key.translation -= taken; });
    }
}

void AddTranslationToKeys(Skeleton& tree, int node, int first) {
    ChangeNodeKeys(tree, node, From(first),
                   [&](BonePose& key) { key.translation += tree.bones[node].translation; });
}

void AdaptGround(Skeleton& tree, int node, int first, bool intoOneAxis) {
    ChangeNodeKeys(tree, node, From(first), [&](BonePose& key) {
        key.translation -= tree.bones[node].translation;
        if (intoOneAxis) {
            const bool xIsLarger = std::abs(key.translation.x) > std::abs(key.translation.z);
            (xIsLarger ? key.translation.x : key.translation.z) = 0;
        }
    });
    ReadBonesKey(tree, first);
}

void ApplyGround(Skeleton& tree, int node, int first) {
    if (FindBoneById(tree, node) == nullptr) {
        return;
    }
    const float ground = LowestJoint(tree, false);
    for (int key = std::max(first, 0); key < boneKeyCount; key++) {
        ReadBonesKey(tree, key);
        ComputeRestPose(tree);
        EditKeyPose(tree, key, node).translation.y += ground - LowestJoint(tree, true);
    }
    ReadBonesKey(tree, first);
}

void RecentreOnNode(Object3D& object, Skeleton& tree, int node) {
    assert(!IsLeftAsleep(object));
    const Bone* bone = FindBoneById(tree, node);
    if (bone == nullptr) {
        return;
    }
    const Vec3 pivot = bone->pivot;
    for (Bone& each : tree.bones) {
        each.pivot -= pivot;
    }
    for (ObjectVertex& vertex : object.vertices) {
        SetPosition(vertex, Position(vertex) - pivot);
    }
    for (VertexKey& key : object.keys) {
        for (KeyVertex& vertex : key.vertices) {
            vertex.position -= pivot;
        }
    }
    object.changed = true;
}

std::vector<int> FirstChildChain(const Skeleton& tree, int node) {
    std::vector<int> chain;
    while (FindBoneById(tree, node) != nullptr && std::ranges::count(chain, node) == 0) {
        chain.push_back(node);
        const std::vector<int>& children = tree.bones[node].children;
        node = children.empty() ? -1 : children.front();
    }
    return chain;
}

std::vector<BoneTurn> CopyChainTurns(const Skeleton& tree, int node) {
    std::vector<BoneTurn> turns;
    for (const int bone : FirstChildChain(tree, node)) {
        turns.push_back({tree.bones[bone].euler, tree.bones[bone].orientation});
    }
    return turns;
}

void PasteChainTurns(Skeleton& tree, int node, const std::vector<BoneTurn>& turns) {
    const std::vector<int> chain = FirstChildChain(tree, node);
    for (size_t i = 0; i < std::min(chain.size(), turns.size()); i++) {
        PasteTurn(tree.bones[chain[i]], turns[i]);
    }
}

void PasteChainTurnsIntoKeys(Skeleton& tree, int node, int first,
                             const std::vector<BoneTurn>& turns) {
    const std::vector<int> chain = FirstChildChain(tree, node);
    for (size_t i = 0; i < std::min(chain.size(), turns.size()); i++) {
        ChangeNodeKeys(tree, chain[i], From(first),
                       [&](BonePose& key) { PasteTurn(key, turns[i]); });
    }
}
