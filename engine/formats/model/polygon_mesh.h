#pragma once

// Meshes as most files hold them: polygons of any number of corners, which name their positions and
// their map coordinates apart.

#include <cstdint>
#include <optional>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "engine/mesh/object3d.h"

struct PolygonCorner {
    int position = 0;
    int map = -1;    // -1: (0, 0)
    int normal = -1; // -1: the mean of the faces at its vertex
};

// Corners run as in files: the outside is where (P1 - P0) x (P2 - P0) points.
struct MeshPolygon {
    int cornerCount = 0; // its corners follow those of the polygon before it
    int material = 0;    // becomes the faces' `nt`
};

struct PolygonMesh {
    std::vector<Vec3> positions;
    std::vector<Vec2> maps; // with v running down: see FlipMap
    std::vector<PolygonCorner> corners;
    std::vector<MeshPolygon> polygons;
    std::vector<Vec3> normals; // of length 1
};

// Gives the corners normals by the smoothing groups of each polygon, one bit for each: edges
// between polygons that share none are hard.
void SmoothByGroups(PolygonMesh& mesh, std::span<const uint32_t> groups);

// Two positions, the lower one first.
using PolygonEdge = std::pair<int, int>;

// Gives the corners normals where the smooth polygons are shaded as one surface, but for the listed
// edges and those where polygons turn by more than the angle. The others are flat.
void SmoothUpToAngle(PolygonMesh& mesh, std::span<const uint32_t> isSmooth, float radians,
                     const std::set<PolygonEdge>& hardEdges);

// For meshes that a file mirrors: some programs have turned the polygons for that already, and only
// the normals still tell where the outside is. Turns such polygons back.
void TurnMirroredPolygons(PolygonMesh& mesh);

struct PolygonObject {
    Object3D object;
    std::vector<int> sources; // of each vertex, the number of its position: for weights and keys
};

// Triangulates the polygons, hollow ones too; those of fewer than three corners give no face.
// Vertex i is position i, and a position with several map coordinates or normals gets further
// vertices. Normals that point behind their faces are computed, too. The axes stay the file's. No
// value: a corner names what isn't there.
std::optional<PolygonObject> BuildPolygonObject(const PolygonMesh& mesh);

// Flat faces need up to six times as many vertices. In larger scans they are too small to be seen,
// so these stay smooth.
constexpr int mostFlatFaces = 2'000'000;

// Faces whose vertices have no normals get hard edges: only those in one plane share vertices. New
// ones come behind all others.
void HardenEdgesWithoutNormals(Object3D& object);

// Computes all normals but those, of length 1, that vertices already have in front of their faces.
void ComputeMissingNormals(Object3D& object);

// Adds the triangles of a polygon, as numbers of its corners; they run as it does.
void TriangulateModelPolygon(std::span<const Vec3> corners,
                             std::vector<std::array<int, 3>>& triangles);
