#pragma once

// Several formats store meshes without normals, and their readers compute them: then every seam of
// a map is a hard edge. So objects that look otherwise have their normals at the end, behind all
// that older readers take.

#include <span>

#include "engine/io/memory_stream.h"

struct Object3D;

// Whether the object or one of its keys would look different with computed normals.
bool HasOwnNormals(const Object3D& object);

// Keeps the computed one if what is stored is none.
void ReadNormal(MemoryReadStream& stream, Vec3& normal);

// Writes nothing if no object needs it. Objects may be null.
void WriteOwnNormals(MemoryWriteStream& stream, std::span<const Object3D* const> objects);
// The same objects, with computed normals. False: what follows is damaged.
[[nodiscard]] bool ReadOwnNormals(MemoryReadStream& stream, std::span<Object3D* const> objects);
