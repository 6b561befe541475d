#pragma once

// Stored meshes have no normals in their plain records, and readers compute them: then every seam
// of a map is a hard edge. So objects that look otherwise have their normals behind these records.

#include <span>

#include "engine/io/memory_stream.h"

struct Object3D;

// Whether the object or one of its keys would look different with computed normals.
bool HasOwnNormals(const Object3D& object);

// Keeps the computed one if what is stored is none.
void ReadNormal(MemoryReadStream& stream, Vec3& normal);

// Of the vertices, then of those of each key.
void WriteNormalsOf(const Object3D& object, MemoryWriteStream& stream);
// The stream fails, and the object stays as it is, if they aren't all there.
void ReadNormalsOf(Object3D& object, MemoryReadStream& stream);

// The list that older files have behind all objects, for those with such normals. The same objects
// with computed normals, which may be null. False: what follows is damaged.
[[nodiscard]] bool ReadOwnNormals(MemoryReadStream& stream, std::span<Object3D* const> objects);
