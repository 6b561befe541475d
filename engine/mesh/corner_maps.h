#pragma once

// Moves map coordinates between vertices and the corners of faces: operations on welded vertices
// keep them in the corners meanwhile.

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "engine/math/vectors.h"

struct Object3D;

void CopyVertexMapsToFaces(Object3D& object);

// Map coordinates of all faces' corners, for operations that leave alone what the faces hold.
using CornerMaps = std::vector<std::array<Vec2, 3>>;
CornerMaps MapsOfCorners(const Object3D& object); // their vertices'

// Whether a map begins anew within a face: then what its middle shows isn't amid what its corners
// do.
bool IsMapTorn(const std::array<Vec2, 3>& corners, Vec2 middle);

// Adds a copy of the vertex, with its part in the keys, and returns its number.
int AppendVertexCopy(Object3D& object, int vertex);

// Gives the vertices the map coordinates of the corners. Where the corners at a vertex differ, each
// one that does not have the coordinates of the first gets a vertex of its own.
void SplitVerticesByFaceMaps(Object3D& object);

// The same with as few vertices as possible: corners with equal coordinates share theirs. Normals
// stay, so that the new seams don't show.
void ShareVerticesByFaceMaps(Object3D& object);
void ShareVerticesByMaps(Object3D& object, const CornerMaps& maps);

// For a map that runs around a shape from 0 to 1 and has no vertices for its end, so that the last
// faces show all of the texture, mirrored: they get some, behind all others.
void SplitVerticesAtMapEnd(Object3D& object);

// ---- Model files that number map coordinates apart from vertices

struct TexCoordTriangle {
    std::array<int, 3> vertices;
    std::array<int, 3> texCoords;
};

// What stands behind a vertex after the split.
struct TexCoordVertex {
    int source;        // vertex of the file
    int texCoord = -1; // -1: no triangle uses it
};

// Gives each vertex a single texture coordinate and rewrites the triangles' vertices. The first
// vertexCount entries stand for the file's vertices; every corner that needs another coordinate
// than its vertex has adds one. Nothing: a triangle names a vertex or coordinate that can't exist.
std::optional<std::vector<TexCoordVertex>> SplitVerticesByTexCoord(
    int vertexCount, std::span<TexCoordTriangle> triangles);
