#pragma once

// Sizes and middles of objects, from the vertices as they are stored.

#include "engine/math/vectors.h"

struct Object3D;

// The box of the vertices. Without any, min is 10,000,000 and max -10,000,000 on every axis.
struct ObjectBounds {
    Vec3 min, max;
};
ObjectBounds VertexBounds(const Object3D& object);
// Length of the box along x, y or z (0 to 2). -1: another axis.
float ObjectExtentAlongAxis(const Object3D& object, int axis);

Vec3& ObjectBoundsCenter(const Object3D& object, Vec3& out);
Vec3& ObjectVertexCentroid(const Object3D& object, Vec3& out); // NaN without vertices

// Distance of the farthest vertex from the object's origin, and from the axis through it along y.
float ObjectRadius(const Object3D& object);
float HorizontalRadius(const Object3D& object);

// Sets the sphere around the centroid, and returns its radius.
float ComputeBoundingSphere(Object3D& object);
// Sets the box and its centre, and returns half its diagonal.
float ComputeBoxCentreAndHalfDiagonal(Object3D& object);
float BoundingBoxVolume(const Object3D& object);

float MeanEdgeLength(const Object3D& object); // over all faces, so that inner edges count twice
float LongestEdgeLength(const Object3D& object);

// Whether faces are seen when one looks along x, y or z (0 to 2): not those of a sheet that lies
// along that axis.
bool ShowsFacesAlongAxis(const Object3D& object, int axis);

// Without vertices -1,000,000 and 1,000,000.
float MaxVertexY(const Object3D& object);
float MinVertexY(const Object3D& object);
