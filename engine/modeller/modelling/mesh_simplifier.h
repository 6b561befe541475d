#pragma once

// Takes triangles out of a mesh by collapsing edges, those with the least quadric error first.

#include <limits>
#include <memory>
#include <vector>

#include "engine/geometry/real3.h"
#include "engine/mesh/packed_mesh.h"

struct Object3D;

// The sum of squared distances to planes, by their area, as a symmetric matrix.
struct PlaneQuadric {
    double aa = 0, ab = 0, ac = 0, ad = 0, bb = 0, bc = 0, bd = 0, cc = 0, cd = 0, dd = 0;
};

struct SimplifierVertex {
    Real3 position; // from the middle of the object, whose box has the length 1
    PlaneQuadric quadric;
    int source = 0;      // vertex of the object
    bool border = false; // at an open edge
    bool pinned = false; // stays where it is
    bool moved = false;
    // How far a collapse may move the surface around it: the mean squared distance.
    float largestError = std::numeric_limits<float>::max();
};

struct SimplifierTriangle {
    FaceVertices vertices = {};
    std::array<float, 3> errors = {}; // of the edges
    bool deleted = false;
    bool dirty = true;   // changed since its edges were measured
    bool locked = false; // none of its edges is chosen
    Vec3 normal;         // at the start; 0 without area
    std::array<Vec2, 3> maps;
    int source = 0; // face of the object
};

struct MeshSimplifier {
    const Object3D* object = nullptr; // it has to stay
    std::vector<SimplifierVertex> vertices;
    std::vector<SimplifierTriangle> triangles;
    Vec3 centre;
    double scale = 1;
};

// The object has welded vertices, and its map coordinates in the corners. Finds its neighbours.
// When faces are selected, the others stay as they are.
void LoadSimplifier(MeshSimplifier& simplifier, Object3D& object, bool lockBorderFaces);

// Where the wanted number can't be reached otherwise, ever larger errors would crumple the parts
// that the mesh consists of. From now on none moves its surface by more than a quarter of the
// thickness of its part.
void KeepShapeOfParts(MeshSimplifier& simplifier);

// The more aggressive, the more edges each pass may take: it ends sooner, with a rougher surface.
// Stops earlier where only edges are left whose collapse would fold faces over, tear the mesh or
// cost a part its shape.
void SimplifyMesh(MeshSimplifier& simplifier, int targetCount, float aggressiveness);

// Without vertex keys; selected faces stay so. Vertices are split where the corners' map
// coordinates differ.
std::unique_ptr<Object3D> BuildObjectFromSimplifier(const MeshSimplifier& simplifier);
