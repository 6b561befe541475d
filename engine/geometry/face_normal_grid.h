#pragma once

// Finds the faces of one mesh that lie on another one and look the same way, as overlapping scans
// do: a grid keeps the way that the faces in each of its cells look.

#include <vector>

#include "engine/math/vectors.h"

struct Object3D;

struct FaceNormalGrid {
    Vec3 min, max; // around everything that meets it, with some room on each axis
    int nx = 0, ny = 0, nz = 0;
    std::vector<Vec3> cells; // x is the innermost
};

// By the calculated positions and normals. Adds the object's normals to the cells that its faces
// pass through. With `test` it leaves the cells alone: faces that look as all their cells do get
// the tag 0, and others 1.
void FaceNormalGridPass(Object3D& object, FaceNormalGrid& grid, bool test);

// Tags the faces that the cover lacks with 1, and others with 0. Both were placed by
// TransformObjectVertices.
void TagUncoveredFaces(Object3D& object, Object3D& cover);
