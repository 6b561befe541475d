#pragma once

// Quads of the 2D batch that bring their own render states along. Neighbours with equal states and
// the same texture are one draw, though each caller finds the device as if his quad was drawn.
//
//     {
//         const QuadStatesScope scope(device, {.alphaTest = true, .blend = true});
//         SetCurrentTexture(device, texture);
//         DrawQuad2DAlpha(device, ...);
//     }

#include <array>
#include <span>

#include "engine/math/vectors.h"

struct RenderDevice;

struct OwnQuadStates {
    bool depthTest = false; // with writes; for quads that have depths
    bool alphaTest = false; // what is nearly transparent is left out
    bool blend = false;     // by the alpha; else as the device blends
    bool leavesDepthOff = false;
};

// What is queued while it lives is drawn with these states. Then depth is on, unless the states say
// otherwise, and alpha test and the scope's blending are off.
class QuadStatesScope {
public:
    QuadStatesScope(RenderDevice& device, const OwnQuadStates& states);
    ~QuadStatesScope();
    QuadStatesScope(const QuadStatesScope&) = delete;
    QuadStatesScope& operator=(const QuadStatesScope&) = delete;

private:
    RenderDevice& device;
    OwnQuadStates states;
};

// For what would change how queued quads of scopes are drawn, or must lie over them. Cheap when
// there are none.
void FinishScopedQuads(RenderDevice& device);

// ---- Shapes that are made of quads

struct QuadCorner {
    Vec2 place; // pixels
    Vec2 map;
};

// Around its middle, without any test of whether it is seen. Two equal corners make a triangle.
void DrawQuad2DCorners(RenderDevice& device, std::span<const QuadCorner, 4> corners,
                       const Vec4& color);

// Each corner has its depth.
void DrawQuad2DDepths(RenderDevice& device, std::span<const QuadCorner, 4> corners,
                      const std::array<float, 4>& depths, const Vec4& color);
