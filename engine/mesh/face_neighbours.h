#pragma once

// Which faces touch which. Edge e of a face runs from corner e to corner e + 1.

#include <array>
#include <span>
#include <vector>

#include "engine/math/vectors.h"

struct Object3D;

// ---- Neighbour slots of all faces (-1: none). They hold until faces or vertices change.

// The faces that share the two vertices of an edge, whatever their direction. Where more than two
// faces meet, the one with the lowest number wins.
void BuildFaceNeighbours(Object3D& object);

// The same, but vertices at the same place count as one, so that seams don't part faces. Clears the
// faces' tags.
void BuildFaceNeighboursWelded(Object3D& object);

// The same for floods over surfaces: where more than two faces meet, as at a card with a front and
// a back, each takes the one that goes on most nearly flat. Across seams, vertices at the same
// place count as one. The faces have their normals.
void BuildFaceNeighboursAlongSurface(Object3D& object, bool acrossSeams);

// Where more than two faces meet, takes the one whose normal is closest to the face's own. The
// cosine between them has to be above the minimum.
void BuildFaceNeighboursByNormal(Object3D& object, float minimumDot);

// Leaves the squared length of each face's normal in faceRadius, for FloodMarkCoplanarRegion.
void BuildFaceNeighboursAndNormalLengths(Object3D& object);

// ---- Single searches: the first face that has the edge in the opposite direction; -1: none. Each
// looks through all faces; take FindNeighbourFaces for more than a few.

int FindNeighbourFaceEdge01(const Object3D& object, int face);
int FindNeighbourFaceEdge12(const Object3D& object, int face);
int FindNeighbourFaceEdge20(const Object3D& object, int face);

// By the corners' positions, less than SMALL_EPSILON apart.
int FindNeighbourFaceByPosition01(const Object3D& object, int face);
int FindNeighbourFaceByPosition12(const Object3D& object, int face);
int FindNeighbourFaceByPosition20(const Object3D& object, int face);

// By vertices or positions among the faces first to end - 1: the nearest number before the face,
// else the nearest one after it.
int FindNeighbourFaceInRange01(const Object3D& object, int face, int first, int end);
int FindNeighbourFaceInRange12(const Object3D& object, int face, int first, int end);
int FindNeighbourFaceInRange20(const Object3D& object, int face, int first, int end);

// What FindNeighbourFaceEdge01, 12 and 20 give for every face.
using FaceNeighbours = std::array<int, 3>;
std::vector<FaceNeighbours> FindNeighbourFaces(const Object3D& object);

// An edge with a face that runs along it and one that runs back; -1: none.
struct SharedEdge {
    int face = 0;
    int edge = 0; // of that face
    int otherFace = -1;
};
// In the order of the faces. Every side of every face belongs to exactly one, so an edge that more
// than two faces share comes more than once. Faces whose corners aren't three vertices are left
// out.
std::vector<SharedEdge> FindSharedEdges(std::span<const std::array<int, 3>> corners,
                                        int vertexCount);

// True when the face runs along the edge from uvA to uvB in the opposite direction on the map.
bool MapEdgeContinuous(const Object3D& object, int face, Vec2 uvA, Vec2 uvB);
