#pragma once

// Presses the border of a mesh flat, or lays its vertices onto its own faces.

#include <optional>

#include "engine/mesh/object3d.h"

// Lays the open edges onto one side of the mesh's box, across its thinnest axis. Vertices near them
// follow; radiusScale widens that zone. strict: only edges that IsBorderEdge takes for open.
void FlattenEdgesToAxis(Object3D& object, float radiusScale, bool strict);

// The largest y at which a face is met within this length above or below the point.
std::optional<float> HighestHitOnVerticalSegment(const Object3D& object, const Vec3& point,
                                                 float halfLength);
// Gives each vertex that height, within a tenth of the object's radius. Others stay.
void FlattenVertical(Object3D& object);
