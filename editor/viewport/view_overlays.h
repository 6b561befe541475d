#pragma once

// What is drawn over the finished picture of the 3D view.

#include <string_view>
#include <vector>

#include "engine/math/vectors.h"

struct EditorProgram;

// ---- Regions that are dragged with the mouse, in pixels

void DrawLassoRectangle(EditorProgram& program, Vec2 from, Vec2 to);
// The point joins the polygon when it is more than four pixels from its last one.
void ExtendLasso(std::vector<Vec2>& polygon, Vec2 point);
void DrawLassoPolygon(EditorProgram& program, const std::vector<Vec2>& polygon,
                      const Vec3& fill = {0.5f, 0.65f, 0.65f});
// From left to right; the polygon covers what lies between each pair.
std::vector<float> FindLassoScanlineCrossings(const std::vector<Vec2>& polygon, float y);

// ---- Texts

// White on a dark ground, so that it can be read over anything. The place is its top left corner,
// or the middle of its top.
void DrawViewLabel(EditorProgram& program, Vec2 place, std::string_view text, float points,
                   bool isCentred = false);
// How far the played animation has come, and whether it loops.
void DrawPlayMarks(EditorProgram& program);
// The view's message, and the shape that is being drawn by hand.
void DrawViewMessages(EditorProgram& program);

// The joints between added objects, and the tubes between the balls of a surface.
void DrawLinkDisplays(EditorProgram& program);
