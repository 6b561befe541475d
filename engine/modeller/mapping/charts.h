#pragma once

// Cuts objects into charts, connected faces whose normals change little from one to the next, and
// lays each one out on a map of its own. What gives each chart a place in a texture is in
// texture_atlas.h; unwrapping.h does it all.

#include <array>
#include <span>

#include "engine/mesh/item_groups.h"

struct Object3D;
struct ObjectFace;

// ---- Finding. Charts are numbered from 1 in the faces' tags.

// Neighbours belong together when the cosine between their normals is above the threshold; -0.01
// joins all that aren't folded back. Where vertices were split, `continuous` goes on behind them.
// Faces without a normal stay alone, but for thresholds below 0. Returns the next free number.
// The faces' normals are new.
int TagNormalCharts(Object3D& object, float threshold, bool continuous);

// Charts that lie nearly flat, as pictures of surfaces need them: neighbours agree to 10 degrees,
// and all to 37 degrees with the first; then those within 37 degrees of the whole join. Goes on
// where vertices were split.
int TagFlatCharts(Object3D& object);

// Gives the chart's number to the face and to all untagged ones that it reaches. The neighbours
// have to be there (face_neighbours.h).
void FloodNormalChart(Object3D& object, int face, int chart, float threshold);

// The faces of each tag; `end` is the next free number.
GroupedNumbers FacesByTag(const Object3D& object, int end);

// ---- Laying out. Each operation writes the corner maps of one chart's faces, so charts can be
// laid out at the same time. ShareVerticesByFaceMaps gives them to the vertices at the end.

// How long the object is along the two directions of the map.
struct ChartSize {
    float width = 0, height = 0;
};

// Where a chart lies flat: a rectangle around it, as small as possible. Seen from the side that the
// normals point to, the map isn't mirrored.
enum class ChartSide {
    Upright, // v runs down as far as the chart's plane allows it
    Longest  // v runs along the rectangle's longer side, down if it isn't level
};
struct ChartPlane {
    Vec3 origin; // the corner with the map (0, 0)
    Vec3 uDirection, vDirection, normal;
    ChartSize size;
};
ChartPlane FitChartPlane(const Object3D& object, std::span<const int> faces,
                         ChartSide side = ChartSide::Upright);

// The map from 0 to 1 over the chart's plane.
void MapChartPlanarUpright(Object3D& object, std::span<const int> faces,
                           ChartSide side = ChartSide::Upright);

// The same for charts that are thin beside the object's radius or that don't bend far. Others are
// laid around the longest axis of their box, or around the shortest, if no face lies across it.
ChartSize MapChartOriented(Object3D& object, std::span<const int> faces, float radius);

// ---- A step of them: writes u in turns, as TurnsAround finds them.
void MapTurns(ObjectFace& face, const std::array<Vec2, 3>& besideAxis);

// A surface's own box. Its axes are the principal directions of the surface, so that how it is
// divided into faces doesn't count.
struct ChartBox {
    std::array<Vec3, 3> axes;
    std::array<float, 3> low, high; // along each axis, from the origin

    float Length(int axis) const { return high[axis] - low[axis]; }
    Vec3 Centre() const;
    int LongestAxis() const;
    int ShortestAxis() const;
};
ChartBox FitChartBox(const Object3D& object, std::span<const int> faces); // some
