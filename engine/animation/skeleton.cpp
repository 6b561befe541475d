#include "engine/animation/skeleton.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "engine/animation/animation_claims.h"
#include "engine/mesh/mesh_claims.h"

namespace {

// Where the list is too short, new values take their place.
template <typename T>
void Reorder(std::vector<T>& values, const std::vector<int>& order) {
    std::vector<T> reordered(order.size());
    for (size_t i = 0; i < order.size(); i++) {
        if (order[i] < static_cast<int>(values.size())) {
            reordered[i] = std::move(values[order[i]]);
        }
    }
    values = std::move(reordered);
}

} // namespace

// ---- Building

Bone& InitBone(Skeleton& skeleton, int parent, int id) {
    assert(id >= 0 && id < maximumBones);
    if (id >= CountBones(skeleton)) {
        skeleton.bones.resize(id + 1);
        skeleton.boneMatrices.resize(id + 1);
        skeleton.presetMatrices.resize(id + 1);
    }
    for (std::vector<BonePose>& poses : skeleton.keys) {
        if (id < static_cast<int>(poses.size())) {
            poses[id] = {};
        }
    }
    skeleton.boneMatrices[id] = skeleton.presetMatrices[id] = {};
    Bone& bone = skeleton.bones[id];
    bone = Bone();
    bone.name = "node" + std::to_string(id);
    bone.parent = parent;
    return bone;
}

bool AddChildBone(Bone& bone, int child) {
    assert(child >= 0 && child < maximumBones);
    if (bone.children.size() >= maximumBoneChildren || FindChildBoneIndex(bone, child) != -1) {
        return false;
    }
    bone.children.push_back(child);
    return true;
}

bool RemoveChildBone(Bone& bone, int child) {
    const int index = FindChildBoneIndex(bone, child);
    if (index == -1) {
        return false;
    }
    bone.children[index] = bone.children.back();
    bone.children.pop_back();
    return true;
}

int FindChildBoneIndex(const Bone& bone, int child) {
    const auto found = std::ranges::find(bone.children, child);
    return found == bone.children.end() ? -1 : static_cast<int>(found - bone.children.begin());
}

void LinkMissingParents(Skeleton& skeleton) {
    WalkBones(skeleton, skeleton.root, [&](int bone, int parent) {
        if (parent == -1 || skeleton.bones[bone].parent == -1) {
            skeleton.bones[bone].parent = parent;
        }
    });
}

void FreeSkeletonBones(Skeleton& skeleton) {
    skeleton.bones.clear();
    skeleton.keys.clear();
    skeleton.boneMatrices.clear();
    skeleton.presetMatrices.clear();
    skeleton.takes.clear();
    skeleton.root = -1;
}

// ---- Reading

Bone* FindBoneById(Skeleton& skeleton, int id) {
    return id >= 0 && id < CountBones(skeleton) ? &skeleton.bones[id] : nullptr;
}

const Bone* FindBoneById(const Skeleton& skeleton, int id) {
    return id >= 0 && id < CountBones(skeleton) ? &skeleton.bones[id] : nullptr;
}

int FindBoneByName(const Skeleton& skeleton, int start, std::string_view name) {
    int found = -1;
    std::bitset<maximumBones> below; // a bone with the name
    WalkBones(skeleton, start, [&](int bone, int parent) {
        if (parent != -1 && below[parent]) {
            below[bone] = true;
        } else if (skeleton.bones[bone].name == name) {
            found = bone;
            below[bone] = true;
        }
    });
    return found;
}

BonePose& EditKeyPose(Skeleton& skeleton, int key, int bone) {
    assert(IsBoneKey(key) && FindBoneById(skeleton, bone) != nullptr);
    if (key >= static_cast<int>(skeleton.keys.size())) {
        skeleton.keys.resize(key + 1);
    }
    std::vector<BonePose>& poses = skeleton.keys[key];
    if (bone >= static_cast<int>(poses.size())) {
        poses.resize(skeleton.bones.size());
    }
    return poses[bone];
}

// ---- Walks

std::vector<int> CollectSkeletonBones(const Skeleton& skeleton, int start) {
    std::vector<int> bones;
    WalkBones(skeleton, start, [&](int bone, int) { bones.push_back(bone); });
    return bones;
}

PivotExtents ComputePivotExtents(const Skeleton& skeleton, int start) {
    PivotExtents extents;
    WalkBones(skeleton, start, [&](int bone, int parent) {
        const Vec3& pivot = skeleton.bones[bone].pivot;
        if (parent == -1) {
            extents = {pivot, pivot};
        }
        Vec3& smallest = extents.smallest;
        Vec3& largest = extents.largest;
        smallest = {std::min(smallest.x, pivot.x), std::min(smallest.y, pivot.y),
                    std::min(smallest.z, pivot.z)};
        largest = {std::max(largest.x, pivot.x), std::max(largest.y, pivot.y),
                   std::max(largest.z, pivot.z)};
    });
    return extents;
}

// ---- Renumbering

std::vector<int> ReorderBones(Skeleton& skeleton, const std::vector<int>& order) {
    assert(IsSoundSkeleton(skeleton) && AreDifferentAndBelow(order, CountBones(skeleton)));
    std::vector<int> newIds(skeleton.bones.size(), -1);
    for (size_t i = 0; i < order.size(); i++) {
        newIds[order[i]] = static_cast<int>(i);
    }
    Reorder(skeleton.bones, order);
    Reorder(skeleton.boneMatrices, order);
    Reorder(skeleton.presetMatrices, order);
    for (std::vector<BonePose>& poses : skeleton.keys) {
        Reorder(poses, order);
    }
    const auto newId = [&](int id) {
        return id >= 0 && id < static_cast<int>(newIds.size()) ? newIds[id] : -1;
    };
    for (Bone& bone : skeleton.bones) {
        bone.parent = newId(bone.parent);
        for (int& child : bone.children) {
            child = newId(child);
        }
        std::erase(bone.children, -1);
    }
    skeleton.root = newId(skeleton.root);
    LinkMissingParents(skeleton);
    assert(IsSoundSkeleton(skeleton));
    return newIds;
}

bool RenumberBones(Skeleton& skeleton, std::vector<int>& newIds) {
    std::vector<int> kept = CollectSkeletonBones(skeleton, skeleton.root);
    if (kept.empty() || kept.size() == skeleton.bones.size()) {
        return false;
    }
    std::ranges::sort(kept);
    newIds = ReorderBones(skeleton, kept);
    return true;
}
