#pragma once
// Small measures and changes of an object's vertices that several operations share.
#include <span>
#include <string_view>

#include "engine/mesh/object3d.h"

// After new geometry: no face is selected or tagged, and the box is that of the vertices.
void RecomputeObjectBounds(Object3D& object);

void ScaleVertexPositions(Object3D& object, float factor); // in the keys too

// For the faces of a texture whose picture of rowCount rows has lost those above firstRow.
void RemapVToCroppedTexture(Object3D& object, int texture, float firstRow, float rowCount);

// Of the calculated positions; without vertices -1,000,000 and 1,000,000.
float MaxVertexProjection(const Object3D& object, const Vec3& direction);
float MinVertexProjection(const Object3D& object, const Vec3& direction);

float ShortestEdgeLength(const Object3D& object); // that has a length; 100,000 without one

// The vertices take the shape of the first key with this name, if there is one.
void ApplyVertexKeyByName(Object3D& object, std::string_view name);

// ---- A path whose last point joins the first

struct PathSegment {
    Vec3 start, end;
    float startFraction = 0; // of the whole length
};
float ClosedPathLength(std::span<const Vec3> points);
// The one that holds this fraction of the length; zeros from 1 on.
PathSegment ClosedPathSegment(std::span<const Vec3> points, float fraction);
