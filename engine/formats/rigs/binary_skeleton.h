#pragma once

// The skeleton files that binary meshes link: bones, their parents, and animations.

#include <map>

#include "engine/formats/model/model_files.h"

struct BinarySkeleton {
    // Bone 0 is an added root; the file's bones follow in their order. The animations follow each
    // other from key 0 on, each with as many keys as its longest track.
    Skeleton skeleton;
    std::map<int, int> boneOfHandle; // vertices name their bones by handles
    bool isCut = false;              // the animations have more keys than a skeleton
};

// No value: the file is damaged.
std::optional<BinarySkeleton> ReadBinarySkeleton(std::span<const uint8_t> bytes);
