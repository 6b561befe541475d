#pragma once

// XML3D skeleton files: bones, their hierarchy, and a track of keys for each.

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "engine/formats/rigs/bone_tracks.h"

// ---- Reading. Each returns why it changed nothing; empty: the file was read.

// Replaces the skeleton. The bones' ids are their places in the file.
[[nodiscard]] std::string ReadXml3dMeshSkeleton(std::span<const uint8_t> bytes, Skeleton& skeleton);
// The same for a skeleton of its own, which needs more than one bone.
[[nodiscard]] std::string ImportXml3dSkeleton(std::span<const uint8_t> bytes, Skeleton& skeleton);

// Gives only the tracks to the bones of the same names, from the first key on, with translations
// fitted to the tree's height.
[[nodiscard]] std::string ImportXml3dAnimation(std::span<const uint8_t> bytes, Skeleton& tree,
                                               int firstKey, const AnimationRange& range);

// ---- Writing. Bones are numbered as ListBones lists them.

std::vector<uint8_t> ExportXml3dBonesTree(const Skeleton& tree, AnimationRange range);
// With all keys, and bones that are named after their numbers.
std::vector<uint8_t> ExportXml3dMeshSkeleton(const Skeleton& tree);
