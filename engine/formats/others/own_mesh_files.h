#pragma once

// The system's own mesh files (.3D), in three generations:
//
//   "3Dv1.0" | 4 bytes | i32 vertices | i32 faces | each x, y, z, u, v | each three i32
//   "B!" | 2 bytes | u16 vertices | u16 faces | 16 bytes for each | the vertices again for each key
//   3 bytes | "3Dv1.1" | "HDR_" | six i32 | two stored blocks, which hold tagged chunks
//
// In the last, up is +y and v runs up; faces run as the system's.

#include "engine/formats/model/model_files.h"

// Bits of the writer's flags.
constexpr int meshFileCompressed = 1;
constexpr int meshFileWithoutKeys = 2;
constexpr int meshFileWithoutMeshes = 4; // and without textures and materials

// A position of a vertex key is stored in one word: x, y and z have so many bits each.
constexpr int packedKeyBits = 10;
constexpr int packedKeyMaximum = (1 << packedKeyBits) - 1;
constexpr int chunkHasVertexKeys = 0x40;

// Reads all three. The nodes have their places and parents: see ModelSceneEvaluate.
ModelResult Load3Dv10(const ModelSource& source);

// Each node with an object, where it stands and without a parent. Empty: it is too large.
std::vector<uint8_t> Write3Dv11(const ModelScene& scene, int flags = 0);
