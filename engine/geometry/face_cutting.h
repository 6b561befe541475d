#pragma once

// Cuts a set of faces by the planes of a partition tree, so that each piece lies wholly on one side
// of them, and tells which pieces lie inside.
//
// The set stands in the tree's record: cutVertices and cutFaces. New vertices follow the bones of
// both ends of the edge that was cut, by their distances.

#include <memory>

#include "engine/geometry/face_partition_tree.h"
#include "engine/mesh/object3d.h"
#include "platform/jobs/jobs.h"

// Makes the set of an object's vertices, and of those of its faces that the test takes. Calculated
// positions have to be up to date.
template <typename Test>
void LoadCutFaces(FacePartitionTree& tree, const Object3D& object, Test takes) {
    tree.cutVertices.clear();
    tree.cutFaces.clear();
    for (int i = 0; i < VertexCount(object); i++) {
        const ObjectVertex& vertex = object.vertices[i];
        tree.cutVertices.push_back({.position = Position(vertex),
                                    .calcPosition = vertex.calcPosition,
                                    .map = {vertex.u, vertex.v},
                                    .source = i});
    }
    for (int i = 0; i < FaceCount(object); i++) {
        const ObjectFace& face = object.faces[i];
        if (takes(face)) {
            tree.cutFaces.push_back({.vertices = {face.n0, face.n1, face.n2}, .source = i});
        }
    }
}

// Hands the faces down the tree and cuts each only by the planes that it reaches. All tags have to
// be 0; they become cutFaceInside or cutFaceOutside. Corners up to thresholdScale * TINY_EPSILON in
// front of a plane count as behind it.
void CutFacesByTree(FacePartitionTree& tree, float thresholdScale,
                    const JobControl* control = nullptr);

// The leaf where CutFacesByTree puts the whole triangle, or the node whose plane crosses it.
int FindLeafOfFace(std::span<const PartitionNode> nodes, const std::array<Vec3, 3>& corners,
                   float thresholdScale);
// Appends the tree's planes to its list, each once, whichever way they face.
void CollectPartitionPlanes(FacePartitionTree& tree, const JobControl* control = nullptr);

// Cuts every face by all planes of the list from the first one given, and leaves the tags alone.
// False: it ended early, as there are more than mostNewFaces.
[[nodiscard]] bool SliceFacesByPlanes(FacePartitionTree& tree, int firstPlane, float thresholdScale,
                                      const JobControl* control = nullptr);

std::array<Vec3, 3> CutFaceCorners(const FacePartitionTree& tree, const CutFace& face);

// By the middle of the face; in a plane counts as behind it.
bool IsCutFaceInside(const FacePartitionTree& tree, const CutFace& face);

// An object of these faces of the set, which was made of the given one. Vertex keys, weights and
// maps come along. Null: there are no faces.
std::unique_ptr<Object3D> BuildCutObject(const FacePartitionTree& tree, const Object3D& object,
                                         std::span<const int> cutFaces);
