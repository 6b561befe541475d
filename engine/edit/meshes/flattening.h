#pragma once

// Lays the vertices of a mesh onto its own faces.

#include <optional>

#include "engine/math/vectors.h"

struct Object3D;

// The largest y at which a face is met within this length above or below the point.
std::optional<float> HighestHitOnVerticalSegment(const Object3D& object, const Vec3& point,
                                                 float halfLength);
// Gives each vertex that height, within a tenth of the object's radius. Others stay.
void FlattenVertical(Object3D& object);
