#pragma once

// What the files of skeletons and of their animations share.

#include <span>
#include <string>
#include <vector>

#include "engine/animation/skeleton.h"

// The keys that the Bones Edit panel has chosen: from the start to before the end. For reading, a
// start of -8, -16 or -24 asks for so many keys, spread over the file's.
struct AnimationRange {
    int start = 0, end = 0;
};

// ---- Writing

// A bone of the tree, as files list it.
struct ListedBone {
    int id = 0;
    int parent = -1; // its place in the list
    Vec3 offset;     // of its pivot from the parent's
};

// In the order of their ids, without those that the root doesn't reach.
std::vector<ListedBone> ListBones(const Skeleton& skeleton);

// The part of it that a skeleton can have.
AnimationRange WrittenRange(AnimationRange range);
// Its Euler angles and its quaternion together.
Quat RotationOfPose(const BonePose& pose);

// ---- Reading

constexpr const char* noSharedBonesReason = "The animation moves no bone that this skeleton has.";

struct BoneKey {
    Vec3 translation;
    Quat rotation;

    bool operator==(const BoneKey&) const = default;
};

struct BoneTrack {
    int bone = 0;
    std::vector<BoneKey> keys;
};

// The first in the order of the ids; -1: there is none.
int FindBoneOfName(const Skeleton& skeleton, std::string_view name);

// Stores the tracks from the first key on: whole, or as a negative start of the range asks. Keys
// that don't fit may only repeat the last one that does. Returns why nothing was stored; empty: all
// was.
[[nodiscard]] std::string StoreBoneTracks(Skeleton& skeleton, std::span<const BoneTrack> tracks,
                                          int firstKey, int rangeStart);
