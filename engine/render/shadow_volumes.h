#pragma once

// Buffers that draws stretch into shadow volumes: every edge of a mesh becomes a quad without area,
// whose halves carry the normals of the two faces that meet there.
//
// Draws push away what faces the light. So give them the object turned inside out
// (DuplicateObjectFlipped), or its lit faces lie in the volume and are shadowed, too.

#include "engine/render/vertex_buffer.h"

struct Object3D; // engine/mesh

constexpr int shadowVolumeFlags = bufferPosition | bufferMap | bufferNormal | bufferShadowVolume;

// False: no memory. An object without faces leaves the buffer as it was.
[[nodiscard]] bool FillShadowVolumeBuffer(VertexBuffer& buffer, const Object3D& object, int flags);
