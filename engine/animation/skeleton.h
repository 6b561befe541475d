#pragma once

// Trees of bones. A world object can have two: the skeleton that poses it, and the set of bones
// that the editor's bone tools work on. Both are a Skeleton.
//
// A bone's id is its place in `bones`; the vertices of the object, stored files and scripts name
// bones by it. So bones are never erased one by one: take a bone out of its parent's children, and
// renumber when the edit is done. Bones that the root doesn't reach are no part of the tree.

#include <array>
#include <bitset>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/animation/animation_takes.h"
#include "engine/math/vectors.h"

constexpr int maximumBones = 4096;
constexpr int maximumBoneChildren = 128;
constexpr int boneKeyCount = 1024; // stored poses

// How a bone stands relative to its place at rest. A point is scaled about the pivot, turned by the
// Euler angles (degrees), then by the quaternion, and moved.
struct BonePose {
    Vec3 euler;
    Vec3 translation;
    Vec3 scale = {1, 1, 1};
    Quat orientation;
    bool operator==(const BonePose&) const = default;
};

// The pose in the bone itself is the current one.
struct Bone : BonePose {
    Vec3 pivot;                // the joint, in the skeleton's space at rest
    int parent = -1;           // mostly the bone that lists this one as a child; see the biped
    std::vector<int> children; // each once
    Vec3 alteration;           // a periodic turn on top of the keys: its amplitude in degrees
    Vec3 alterationEuler;      // and where it stands in the current pose
    int alterationModulo = 1;  // its period in keys
    std::string name;

    // The shape of its part of the mesh, for physics: see FitBoneShapesToVertices. With a single
    // child it is a capsule along the axis, else a box around the pivot.
    float shapeLength = 0;                  // of the capsule; half the box's height
    std::array<float, 4> shapeExtents = {}; // the radius; half the box's sizes: x, z, x, z
    Vec3 shapeAxis;                         // of unit length

    bool operator==(const Bone&) const = default;
};

// What undo keeps of a skeleton beside its keys.
struct KeptSkeleton {
    std::vector<Bone> bones;
    int root = -1;                    // -1: there is no tree
    std::vector<Mat4> presetMatrices; // of each bone, from the model's file; identity without one
    Vec3 origin;      // place of the object when its vertices were bound to the skeleton
    Vec3 originExtra; // and its rotation, in Euler degrees
    int skinned = 0;  // 1: the object is drawn with the bone matrices as a palette
    std::vector<AnimationTake> takes; // in the order of their keys; none overlap

    bool operator==(const KeptSkeleton&) const = default;
};

struct Skeleton : KeptSkeleton {
    // The stored poses, keys[key][bone]. Those that are missing are at rest: read with KeyPose.
    std::vector<std::vector<BonePose>> keys;

    // ---- Calculated

    std::vector<Mat4> boneMatrices; // of each bone, in the pose computed last
    int poseCursor = -1; // negative: the rest pose is computed before the object is drawn

    // How the last interpolation was asked for.
    int lastKey1 = 0, lastKey2 = 0, lastKey3 = 0, lastKey4 = 0;
    float lastT1 = 0, lastT2 = 0, lastBlend = 0;
    bool lastTwoPairs = false;

    std::vector<Vec3> keyMaxTranslation; // of each key, the longest translation of any bone
};

// ---- Building

// Makes the place of this id a new bone at rest, named "node" and its id, with identity matrices.
// The lists grow up to it. The parent (-1: none) doesn't learn of its child. The id is below
// maximumBones.
Bone& InitBone(Skeleton& skeleton, int parent, int id);
// False: the child is there already, or the bone has 128 children.
bool AddChildBone(Bone& bone, int child);
// The last child takes the place of the removed one.
bool RemoveChildBone(Bone& bone, int child);
int FindChildBoneIndex(const Bone& bone, int child); // -1: it is none
// Bones of the tree that name no parent get the one that lists them. The root gets none.
void LinkMissingParents(Skeleton& skeleton);
void FreeSkeletonBones(Skeleton& skeleton);

// ---- Reading

// The largest id + 1.
inline int CountBones(const Skeleton& skeleton) {
    return static_cast<int>(skeleton.bones.size());
}
// For ids from scripts and vertices; null: no bone has it.
Bone* FindBoneById(Skeleton& skeleton, int id);
const Bone* FindBoneById(const Skeleton& skeleton, int id);
// The id of the last bone with this name in the order of the walk from start, or -1. It is not
// searched for below a bone that has it.
int FindBoneByName(const Skeleton& skeleton, int start, std::string_view name);

inline bool IsBoneKey(int key) {
    return key >= 0 && key < boneKeyCount;
}
// What is stored of a key; a bone beyond the end is at rest.
inline std::span<const BonePose> KeyPoses(const Skeleton& skeleton, int key) {
    if (static_cast<size_t>(key) >= skeleton.keys.size()) {
        return {};
    }
    return skeleton.keys[key];
}
inline const BonePose& PoseOf(std::span<const BonePose> poses, int bone) {
    static constexpr BonePose atRest;
    return static_cast<size_t>(bone) < poses.size() ? poses[bone] : atRest;
}
// Of any key and bone: one that doesn't exist is at rest.
inline const BonePose& KeyPose(const Skeleton& skeleton, int key, int bone) {
    return PoseOf(KeyPoses(skeleton, key), bone);
}
// To write to, until the next call. Both must exist.
BonePose& EditKeyPose(Skeleton& skeleton, int key, int bone);

// ---- Walks

// Calls visit(bone, parent) for the start and all bones below it, each before its children; the
// parent is the bone that it was reached from, -1 for the start. Bones that are listed twice are
// visited once. Nothing may be relinked meanwhile.
template <typename Visit>
void WalkBones(const Skeleton& skeleton, int start, Visit visit) {
    struct Level {
        int bone;
        int nextChild;
    };
    std::array<Level, maximumBones> levels; // left as it is: only the used ones are written
    std::bitset<maximumBones> visited;
    int depth = 0;
    const auto enter = [&](int bone, int parent) {
        if (bone < 0 || bone >= CountBones(skeleton) || bone >= maximumBones || visited[bone]) {
            return;
        }
        visited[bone] = true;
        visit(bone, parent);
        levels[depth++] = {bone, 0};
    };
    enter(start, -1);
    while (depth > 0) {
        Level& level = levels[depth - 1];
        const std::vector<int>& children = skeleton.bones[level.bone].children;
        if (level.nextChild == static_cast<int>(children.size())) {
            depth--;
            continue;
        }
        const int child = children[level.nextChild++];
        if (child != skeleton.root) {
            enter(child, level.bone);
        }
    }
}

// The start and all bones below it, each before its children.
std::vector<int> CollectSkeletonBones(const Skeleton& skeleton, int start);

struct PivotExtents {
    Vec3 smallest, largest;
};
// Of the start and all bones below it; zeros without one.
PivotExtents ComputePivotExtents(const Skeleton& skeleton, int start);

// ---- Renumbering

// Puts the bones of this list, each once, into its order and drops the others. Returns the new id
// of each old one, -1 for those dropped: hand it to the vertices. Links to dropped bones go.
std::vector<int> ReorderBones(Skeleton& skeleton, const std::vector<int>& order);
// Drops the bones that the root doesn't reach; the others keep their order. False: there are none,
// and newIds stays as it is.
bool RenumberBones(Skeleton& skeleton, std::vector<int>& newIds);
