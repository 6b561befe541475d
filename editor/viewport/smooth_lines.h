#pragma once

// Lines with smooth edges and of any width, in the scene or on the screen. They are blended over
// what is there and leave no depth, so draw them after the surfaces.
//
//     Lines lines;
//     AddCircle(lines, {x, y, 0}, 10, 32, {.colour = {1, 1, 0}});
//     DrawScreenLines(program, lines);

#include <memory>
#include <span>
#include <vector>

#include "engine/math/vectors.h"

struct EditorProgram;
struct RenderDevice;
struct VertexBuffer;

struct LineStyle {
    Vec3 colour = {1, 1, 1};
    float width = 1; // points
    float alpha = 1;
};

struct SmoothLine {
    Vec3 from, to;
    LineStyle style = {};
};
using Lines = std::vector<SmoothLine>;

enum class LineDepth { Tested, Ignored };

// In the space of the device's world matrix. They win against the faces that they lie on.
void DrawSceneLines(EditorProgram& program, std::span<const SmoothLine> lines,
                    LineDepth depth = LineDepth::Tested);
// In pixels; z is the depth of a ScreenPoint.
void DrawScreenLines(EditorProgram& program, std::span<const SmoothLine> lines,
                     LineDepth depth = LineDepth::Ignored);

// For lines that are drawn again and again. Null: there are none, or there is no memory.
std::shared_ptr<VertexBuffer> MakeLineBuffer(RenderDevice& device,
                                             std::span<const SmoothLine> lines);
// The colours, widths and alphas of its lines are multiplied by those of the style.
void DrawLineBuffer(EditorProgram& program, VertexBuffer& lines, const LineStyle& style = {},
                    LineDepth depth = LineDepth::Tested);

// ---- Shapes

// In the plane of x and y.
void AddCircle(Lines& lines, const Vec3& centre, float radius, int pieces, const LineStyle& style);
// The same lines, each over a wider one in half its colour.
Lines Outlined(const Lines& lines);
