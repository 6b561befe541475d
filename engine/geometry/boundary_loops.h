#pragma once

// The open borders of an object, as closed loops of points in the world.

#include <vector>

#include "engine/mesh/object3d.h"

// Closes from the last point to the first. It runs against the faces that it borders; along them
// when the object's status is 0.
struct BoundaryLoop {
    std::vector<Vec3> points;
    std::vector<Vec3> normals; // one for each point; reversed unless the object's status is 0
};

// The first two loops that the open edges between marked vertices (keyFlag) form, in the order of
// the faces. Empty: there are none, or a row of edges doesn't close.
std::vector<BoundaryLoop> FindBoundaryLoops(const Object3D& object);

Vec3 LoopCentroid(const BoundaryLoop& loop);
