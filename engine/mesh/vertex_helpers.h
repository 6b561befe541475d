#pragma once
// Small measures and changes of an object's vertices that several operations share.

#include <span>
#include <string_view>

#include "engine/math/vectors.h"

struct Object3D;

// After new geometry: no face is selected or tagged, and the box is that of the vertices.
void RecomputeObjectBounds(Object3D& object);

void ScaleVertexPositions(Object3D& object, float factor); // in the keys too

// For the faces of a texture whose picture of rowCount rows has lost those above firstRow.
void RemapVToCroppedTexture(Object3D& object, int texture, float firstRow, float rowCount);

// Of the calculated positions; without vertices -1,000,000.
float MaxVertexProjection(const Object3D& object, const Vec3& direction);

float ShortestEdgeLength(const Object3D& object); // that has a length; 100,000 without one
