#pragma once

// Buffers that draws stretch into shadow volumes: every edge of a mesh becomes a quad without area,
// whose halves carry the normals of the two faces that meet there.
//
// Draws push away what faces the light. So give them the object turned inside out
// (DuplicateObjectFlipped), or its lit faces lie in the volume and are shadowed, too.

#include "engine/render/vertex_buffer.h"

struct Object3D; // engine/mesh

// Is added to the second map coordinate, which is 0 at edges and 1 at faces. Draws begin the
// volumes of open surfaces a little behind them, or these would lie in their own shadow.
constexpr float openSurface = 2, gapBehindOpenSurface = 0.02f;

constexpr int shadowVolumeFlags = bufferPosition | bufferMap | bufferNormal | bufferShadowVolume;

// False: no memory. An object without faces leaves the buffer as it was.
[[nodiscard]] bool FillShadowVolumeBuffer(VertexBuffer& buffer, const Object3D& object, int flags);
