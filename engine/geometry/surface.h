#pragma once

// The faces of an object as one surface in the world, without regard to where its vertices are
// split for maps and normals.

#include <span>

#include "engine/geometry/real3.h"
#include "engine/mesh/packed_mesh.h"

struct Object3D;

// Vertices at the same place count as one: the first of them stands for all.
struct Surface {
    PackedArray<Vec3> positions; // of the object's vertices, in the world
    PackedArray<int> places;     // the vertex that stands for each
    // Corners of the object's faces by place, counter-clockwise as seen from the tip of the normal.
    // Faces that have no three places are all 0. Behind them follow slivers that close cracks,
    // where an edge has vertices on one side that the other lacks.
    PackedArray<FaceVertices> faces;
    bool isClosed = false; // every edge is run through as often one way as the other
};

// Of unit length.
Real3 NormalOf(const Surface& surface, const FaceVertices& face);

// From the origin, along an axis.
double FarthestCoordinate(const Surface& surface);

// The least distance that covers the rounding of positions this far from the origin.
double RoundingTolerance(const Surface& surface);

// Closes the surface if it only has small gaps: where rounding keeps vertices apart, where an edge
// is straight on one side and has vertices on the other, and pinholes.
Surface MakeSurface(const Object3D& object);

// Whether it has no three places.
inline bool IsCollapsed(const FaceVertices& face) {
    return face[0] == face[1];
}

// Positive: most normals of the closed surface point outward.
double EnclosedVolume(const Surface& surface);
