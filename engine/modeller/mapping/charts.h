#pragma once

// Cuts objects into charts, connected faces whose normals change little from one to the next, and
// lays each one out on a map of its own. What gives each chart a place in a texture is in
// texture_atlas.h; unwrapping.h does it all.

#include <span>

#include "engine/mesh/item_groups.h"
#include "engine/mesh/object3d.h"

// ---- Finding. Charts are numbered from 1 in the faces' tags.

// Neighbours belong together when the cosine between their normals is above the threshold; -0.01
// joins all that aren't folded back. Where vertices were split, `continuous` goes on behind them.
// Faces without a normal stay alone, but for thresholds below 0. Returns the next free number.
// The faces' normals are new.
int TagNormalCharts(Object3D& object, float threshold, bool continuous);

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

// Where a chart lies flat: a rectangle around it, as small as possible, whose v runs down as far as
// the chart's plane allows it. Seen from outside, the map isn't mirrored.
struct ChartPlane {
    Vec3 origin; // the corner with the map (0, 0)
    Vec3 uDirection, vDirection, normal;
    ChartSize size;
};
ChartPlane FitChartPlane(const Object3D& object, std::span<const int> faces);

// The map from 0 to 1 over the chart's plane.
void MapChartPlanarUpright(Object3D& object, std::span<const int> faces);

// The same for charts that are thin beside the object's radius or that don't bend far. Others are
// laid around the longest axis of their box, or around the shortest, if no face lies across it.
ChartSize MapChartOriented(Object3D& object, std::span<const int> faces, float radius);
