#pragma once

// Finds where the surface of a mesh leads away from a point inside it: a sphere is put there, and
// each connected patch of it that touches the mesh is one way out, such as a limb.

#include <vector>

#include "engine/geometry/box_tree.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/object3d.h"

struct SphereProbe {
    Object3D sphere;            // of radius 1, with neighbours
    std::vector<char> touching; // of its faces: the mesh lies there, since the last placement
};

// What the probe needs of a mesh, whose faces have neighbours. It holds until they change.
struct ProbedMesh {
    const Object3D* object = nullptr;
    PackedArray<FaceNeighbours> neighbours; // copies, as the floods read little else
    // Of each face: 1 where the search began, 2 around it, and so on. Those with 0 aren't connected
    // to it, and the probe doesn't see them.
    std::vector<int> rings;
    std::vector<PositionBox> boxes; // of the faces
    BoxTree tree;
    std::vector<int> hits;       // of each face, the last probe face that touches it; -1: none
    std::vector<int> hitFaces;   // those that have one, in increasing order
    std::vector<char> floodMark; // scratch of the floods, all 0 between them
};

struct ProbePatch {
    Vec3 centre;
    float size = 0;         // across, on the sphere of radius 1
    std::vector<int> faces; // of the mesh, in increasing order
};

SphereProbe MakeSphereProbe(int segments);
// Takes the ring numbers from the tags of the faces.
ProbedMesh MakeProbedMesh(const Object3D& object);

// ---- Placing

// Marks what touches the probe, which is a tenth wider in x and z than the radius says. Returns the
// middle of the mesh around it.
Vec3 ProbeMeshWithSphere(const Vec3& centre, float radius, SphereProbe& probe, ProbedMesh& mesh);
// Moves the probe towards that middle until it hardly moves any more. Returns the last middle.
Vec3 RecentreSphereProbe(const Vec3& centre, float radius, SphereProbe& probe, ProbedMesh& mesh);
// The patches of the last placement, in the order of their first probe faces.
std::vector<ProbePatch> FindSphereProbePatches(const SphereProbe& probe, const ProbedMesh& mesh);

// ---- The surface behind a patch: the faces reached from these ones, each once

// Faces in front of the plane by a tenth of the radius, of the first one's ring and those further
// out.
std::vector<int> FloodSpikeFaces(ProbedMesh& mesh, const std::vector<int>& starts,
                                 const Vec4& plane, float radius);
// Faces that are one ring further out each.
std::vector<int> FloodOutwardFaces(ProbedMesh& mesh, const std::vector<int>& starts);
