#pragma once

// Puts the four views of a point light, which look from a tetrahedron's middle at its faces, into
// one picture with a column for each longitude and a row for each latitude.
//
//     SetEffectTexture(warp.effect.get(), "Tex", viewOfFace);
//     SetCurrentEffectBuffer(device, warp.effect.get());
//     SetCurrentVertexBuffer(device, warp.patches[face].get());
//     DrawVertexBuffer(device);

#include <array>
#include <memory>

struct RenderDevice;
struct VertexBuffer;

struct PointLightWarp {
    // What each view fills of the picture, which runs from 0 to 1 both ways.
    std::array<std::shared_ptr<VertexBuffer>, 4> patches;
    // The place times "SCALE" plus "DECAL", by "PROJ"; the map times "MAP" plus "MAPBASE".
    std::shared_ptr<VertexBuffer> effect;
};

// Null: no memory.
std::shared_ptr<PointLightWarp> CreatePointLightWarp(RenderDevice& device);
