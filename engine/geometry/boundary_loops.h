#pragma once

// The open borders of an object, as closed loops of points in the world.

#include <vector>

#include "engine/math/vectors.h"

struct Object3D;

// Closes from the last point to the first. It runs against the faces that it borders; along them
// when the object's status is 0.
struct BoundaryLoop {
    std::vector<Vec3> points;
    std::vector<Vec3> normals; // one for each point; reversed unless the object's status is 0
};

// The loops that the open edges between marked vertices (keyFlag) form, in the order of the faces,
// and no more than `most`. Empty: there are none, or one of the first two doesn't close.
std::vector<BoundaryLoop> FindBoundaryLoops(const Object3D& object, size_t most = 2);

Vec3 LoopCentroid(const BoundaryLoop& loop);

// 1 for each vertex at an open edge. Vertices at the same place count as one, so that seams are
// closed; the faces keep the neighbours found so.
std::vector<char> FindOpenVertices(Object3D& object);

// Whether open edges run round the faces as seen from above, as they do round a piece of terrain.
// Faces may have others as their back sides.
bool HasOuterBorder(const Object3D& object);
