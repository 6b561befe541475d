#pragma once

// Merging vertices that lie at the same place.

#include <limits>
#include <memory>
#include <vector>

#include "engine/mesh/spatial_sort.h"

struct Object3D;

// In every weld a vertex goes to the first one before it that matches and stays itself. Merged
// vertices attract no others: chains of them would swallow meshes with short edges.

// ---- Welded copies. Their vertices, faces and keys stand in the order that
// SortVerticesAlongLongestAxis would give the source, and their normals are new. Faces that lose a
// corner go.

// Merges vertices whose faces have the same tag, whose squared distance lies below TINY_EPSILON *
// scale and whose map coordinates are less than 0.001 apart.
std::unique_ptr<Object3D> WeldVertices(const Object3D& source, float scale = 1);
// The second map coordinates have to be as close as the first.
std::unique_ptr<Object3D> WeldVerticesTwoMaps(const Object3D& source, float scale = 1);
// Any tags. An object with keys comes out in its first key's shape. The corners' map coordinates
// are cleared.
std::unique_ptr<Object3D> WeldVerticesWithTolerances(const Object3D& source,
                                                     float positionTolerance, float mapTolerance);

// The weld that the editor's operations end with. When faces are selected, only their vertices are
// merged into others. A negative uvDistance stands for 1000. What is no number is left out (see
// RemoveInvalidGeometry). Without keepFaceIds each face's index becomes its number in the source.
// Null: no face is left.
std::unique_ptr<Object3D> MergeCloseVertices(const Object3D& source, float distance,
                                             float uvDistance, bool keepFaceIds);
std::unique_ptr<Object3D> MergeCloseVerticesWith(const Object3D& source, float distance,
                                                 float uvDistance);
// Vertices at the same place with the same map coordinates.
std::unique_ptr<Object3D> MergeCloseVerticesDefault(const Object3D& source);

// The same by their places alone, whatever is selected. The corners take the map coordinates that
// their vertices had.
std::unique_ptr<Object3D> MergeVerticesByPlace(const Object3D& source, float distance);

// Merges vertices but keeps every face, in its place: face i of the result is face i of the source.
// When any face has a tag, only vertices of such faces are merged into others. A negative map
// tolerance stands for 1000. Null: the source has no faces.
std::unique_ptr<Object3D> WeldVerticesKeepFaces(const Object3D& source, float positionTolerance,
                                                float mapTolerance);

// ---- Vertex clustering

// Keeps the first vertex in each cell of a grid of whole cells per unit; the two cells around zero
// are one on each axis. Only faces that fall together in one point go.
std::unique_ptr<Object3D> ClusterVerticesOnGrid(const Object3D& source, float cell);
std::unique_ptr<Object3D> ClusterVerticesDefault(const Object3D& source); // cells of SMALL_EPSILON

// ---- The search behind the welds

struct WeldRules {
    static constexpr float anyDistance = std::numeric_limits<float>::infinity();

    float distanceSquared = 0;
    float mapDistanceSquared = anyDistance;
    float secondMapDistanceSquared = anyDistance;
    std::vector<int> groups; // of the vertices, which meet only within theirs; empty: any
    std::vector<char> looks; // 0: the vertex stays, but may attract others; empty: all look
    bool lastMatch = false;  // take the last vertex that matches
    const AxisOrder* order = nullptr; // in which they look; null: that of their numbers
};

// For every vertex the one that it goes to; itself: it stays.
std::vector<int> FindWeldTargets(const Object3D& object, const WeldRules& rules);
