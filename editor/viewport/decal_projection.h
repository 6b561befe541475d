#pragma once

// Lays the six views from a point into one picture of all directions. Its columns are the
// directions around the up axis, with -z in the middle; its first row looks down, its last one up.

#include <array>
#include <memory>

#include "engine/render/render_device.h"

struct CubeFace {
    Vec3 direction;
    bool isFlipped = false; // its picture is read from the opposite corner: see "MAP"
};

constexpr std::array<CubeFace, 6> cubeFaces = {
    {{{0, 0, -1}}, {{1, 0, 0}}, {{0, 0, 1}}, {{-1, 0, 0}}, {{0, 1, 0}, true}, {{0, -1, 0}}}};

// Null: not made yet.
struct DecalProjection {
    // Where each of cubeFaces lies in the picture, which runs from 0 to 1 both ways.
    std::array<std::shared_ptr<VertexBuffer>, 6> decalPartBuffers;
    // Places are times "SCALE" plus "DECAL", texture coordinates times "MAP" plus "MAPBASE".
    std::shared_ptr<VertexBuffer> effDecalProjection;
};

// Before the first draw; does nothing when they are there.
void CreateDecalProjectionBuffers(RenderDevice& device, DecalProjection& projection);
