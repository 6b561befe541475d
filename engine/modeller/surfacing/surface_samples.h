#pragma once

// Turns surfaces and clouds into evenly spaced points.

#include <functional>

#include "engine/modeller/surfacing/cell_points.h"

struct Object3D;
struct ObjectFace;

// The box around points, and how far they lie from its middle. Points that are no numbers don't
// count.
struct CloudBounds {
    Vec3 min, max;
    float radius = 0; // 0: there is nothing, or all lies at one place
};
CloudBounds BoundsOf(const Object3D& object);

// The shortest side of the box, widened by a tenth of the radius, has this many cells. Something
// flat counts as an eighth as thick as it is wide, so that its cells don't become tiny.
CellGrid GridOver(const CloudBounds& bounds, int cells);

// Several samples for each cell that a face passes through. Without `colourOf` they have the
// colours of the vertices.
using ColourOfFace = std::function<Vec4(const ObjectFace& face, Vec2 map)>;
CellPoints SampleFaces(const Object3D& object, CellGrid grid, const ColourOfFace& colourOf,
                       JobControl* control = nullptr);

// By the vertices, with their colours.
CellPoints SampleVertices(const Object3D& object, const CellGrid& grid);

// How far apart most neighbouring points lie; at least the size of a cell.
float SpacingOf(const CellPoints& points);

// The same points in the cells of a coarser grid, where neighbours are found within fewer cells.
CellPoints RegridPoints(const CellPoints& points, float cellSize);
