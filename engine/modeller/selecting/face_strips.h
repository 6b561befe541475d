#pragma once

// The middle line of a strip of faces, such as a road that is one face wide.

#include <vector>

#include "engine/math/vectors.h"

struct Object3D;

struct StripSample {
    Vec3 position, normal; // the middle of an edge that the line crosses
};
struct FaceStrip {
    std::vector<StripSample> stripSamples;
    bool isClosed = false; // it ends beside a face that it has passed before
};

// From face to face, over the first edge that leads to an unvisited one. Marks what it visits;
// needs the faces' neighbours.
FaceStrip WalkFaceStrip(const Object3D& object, int face, std::vector<bool>& visited);
