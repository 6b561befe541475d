#pragma once

// Lines of any width and discs, in pixels of the viewport. They are made of quads, so neighbours of
// one texture are drawn together. Nothing covers them: depth is off, then and afterwards.

#include "engine/math/vectors.h"

struct RenderDevice;

struct ThickLine {
    Vec2 from, to;
    float fromHalfWidth = 1, toHalfWidth = 1;
    Vec4 color = {1, 1, 1, 1};
};

// Of one colour, with round ends.
void DrawThickLine2D(RenderDevice& device, const ThickLine& line);

// With the current texture, which runs along the line or, turned, across it. Square ends reach half
// a width beyond the points.
struct LineTexture {
    bool isTurned = false;
    bool hasSquareEnds = false;
};
void DrawThickLine2DTextured(RenderDevice& device, const ThickLine& line,
                             const LineTexture& texture);

void DrawDisc2D(RenderDevice& device, Vec2 centre, float radius, const Vec4& color);
