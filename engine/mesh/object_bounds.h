#pragma once

// The boxes that tools, panels and scripts ask for. Where there is nothing to measure, min is
// 10,000,000 and max -10,000,000 on every axis.

#include "engine/mesh/measures.h"

struct Object3D;
struct PositionBox; // packed_mesh.h

// Of all vertices, in the object's own space and in the world. A sleeping object is woken.
ObjectBounds ComputeObjectLocalBounds(Object3D& object);
ObjectBounds ComputeObjectWorldBounds(Object3D& object);

// Of the corners of all faces, with the calculated positions as they are.
ObjectBounds ComputeFaceCornerCalcBounds(const Object3D& object);

// Whether the first box, at this scale about its centre, overlaps or touches the other.
bool BoxesOverlapScaled(const PositionBox& box, const PositionBox& other, float scale);
