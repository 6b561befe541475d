#pragma once

// The stored form of an object, version 1001: little-endian, without gaps.
//
//   header    436 bytes and the object's text
//   vertices  64 bytes each
//   faces     84 bytes each
//   keys      24 bytes for each key and vertex
//
// It holds the geometry, the keys and what describes the object, but neither its other versions nor
// its lights. Copies that must bring back everything are made with CopyWholeObject.

#include "engine/io/memory_stream.h"

struct Object3D;

// Appends the object. False, and nothing is written: it is swapped out and can't be read back.
[[nodiscard]] bool WriteObject3D(const Object3D& object, MemoryWriteStream& stream);

// Replaces the object by the next stored one; the normals of its vertices are computed anew. False:
// the data is damaged or of another version, and the object is left as it was.
[[nodiscard]] bool ReadObject3D(Object3D& object, MemoryReadStream& stream);
