#pragma once

// The keys of a skeleton in a file of their own, which another figure can take over:
//
//   i32 bones | i32 keys
//   of each bone: name in 32 bytes | offset from its parent x, y, z
//   of each bone, of each key: translation x, y, z | rotation x, y, z, w

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "engine/formats/rigs/bone_tracks.h"

std::vector<uint8_t> ExportBinaryAnimation(const Skeleton& tree, AnimationRange range);

// Gives the keys to the bones of the same names, from the first key on, which becomes the current
// pose; the range's start becomes 0. Translations are fitted to the size of a biped with the bones
// "L_foot", "R_foot" and "head". With `alignLimbs` its shoulders and hips are turned to lie as the
// file's do. Returns why nothing was changed; empty: the file was read.
[[nodiscard]] std::string ImportBinaryAnimation(std::span<const uint8_t> bytes, Skeleton& tree,
                                                int firstKey, bool alignLimbs,
                                                AnimationRange& range);
