#pragma once

// The skeleton of a topology in a PCB file. Its bones are placed meshes, whose parents link them.

#include <map>
#include <optional>
#include <span>
#include <vector>

#include "engine/animation/skeleton.h"

struct PcbBone {
    int id = 0; // of its placed mesh
    Vec3 pivot;
};

struct PcbSkeleton {
    Skeleton skeleton;
    std::map<int, int> boneOfId;  // of the bones that were kept
    std::vector<int> boneOfPlace; // of each of the group, its own bone or its kept ancestor's
};

// Keeps whole levels of the tree until they have 21 bones. No value: the group has no root.
std::optional<PcbSkeleton> BuildPcbSkeleton(std::span<const PcbBone> group,
                                            const std::map<int, int>& parentOfMesh);
