#pragma once

// The stored form of a skeleton, little-endian and without gaps. Copies of objects in script
// buffers have it too.
//
//   int32 bone count | int32 skinned | origin | originExtra
//   of each bone: pivots | Euler angles | translations | scales | orientations (w, x, y, z)
//   of each bone: int32 child count | int32 parent | int32 children[16], those unused -1
//   of each bone, all its keys: Euler angles | translations | scales | orientations
//   names, each with its zero, in a block of fixed size
//   preset matrices
//
// It holds 192 bones. The form of large skeletons differs only in its room: for 4,096 bones with
// 128 children each.

#include "engine/animation/skeleton.h"
#include "engine/io/byte_source.h"
#include "engine/io/memory_stream.h"

constexpr int skeletonVersion = 1006;
constexpr int largeSkeletonVersion = 1007;  // unknown to older programs
constexpr size_t storedBoneNameLength = 31; // in bytes; longer names are cut

// In the current version; the large one has room for any.
bool CanStoreSkeleton(const Skeleton& skeleton);

// Appends the skeleton. False: the version has no room for it, and nothing is written.
[[nodiscard]] bool WriteSkeleton(const Skeleton& skeleton, MemoryWriteStream& stream,
                                 int version = skeletonVersion);

// Replaces the skeleton by the next stored one, of version 1001 to 1007; 0 is the oldest. False:
// the data is too short or damaged, and the skeleton is left as it was. Links to bones that don't
// exist are dropped.
[[nodiscard]] bool ReadSkeleton(Skeleton& skeleton, ByteSource& source, int version);

// The takes, for which that form has no room: i32 count | name, i32 first key, i32 keys, f32
// seconds of each. Those that can't be in a skeleton aren't read.
void WriteTakes(const std::vector<AnimationTake>& takes, MemoryWriteStream& stream);
std::vector<AnimationTake> ReadTakes(MemoryReadStream& stream);
