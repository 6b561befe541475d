#pragma once

// Divides the faces of an object by cuts along its axes, so that a question about a small region
// looks at few of them.

#include <array>
#include <memory>
#include <vector>

#include "engine/mesh/contours.h"
#include "engine/mesh/object3d.h"

// Connected faces in one plane, with the same texture, index and tag.
struct FaceCluster {
    std::vector<int> faces;
    ContourList contours; // around it
};

struct MeshPartitionNode {
    // The axis and the cut: what lies in front has a positive distance.
    Vec4 plane;
    std::unique_ptr<MeshPartitionNode> front, back; // both or, in a leaf, none
    std::vector<int> faces;                         // of a leaf
    std::vector<int> clusters;                      // of a leaf, if the partition has clusters
};

struct MeshPartition {
    std::unique_ptr<MeshPartitionNode> root; // null: the object has no faces
    std::vector<FaceCluster> clusters;
};

struct PartitionRules {
    float limit = 0.5f;   // what reaches less far from its middle along an axis isn't cut there
    bool twoAxes = false; // only cut along x and z
};

// Cuts at most depth times in a row. Faces that cross a cut stand on both sides.
void BuildMeshFacePartition(MeshPartition& partition, int depth, const Object3D& object,
                            const PartitionRules& rules = {});
// The same with whole clusters. The faces' normals have to be up to date.
void BuildMeshClusterPartition(MeshPartition& partition, int depth, const Object3D& object,
                               const PartitionRules& rules = {});

// ---- Asking. Any number of threads may do so at a time. The matrix puts the object in the world,
// where the questions stand. The answers are candidates: callers test the faces themselves.

// An answer whose memory serves the next question too.
struct NearFaces {
    std::vector<int> faces;
    std::vector<char> isFound; // of each face, while a question is at work
};

// The faces of every leaf that the sphere reaches, each once. The matrix doesn't scale the radius.
void CollectFacesNearPoint(const MeshPartition& partition, const Vec3& centre, float radius,
                           const Mat4& matrix, NearFaces& result);

// The clusters of every leaf that the pyramid between a light and four far corners reaches, each
// once. The light's side of each cut comes first.
std::vector<int> CollectClustersInPyramid(const MeshPartition& partition,
                                          const std::array<Vec3, 5>& points, const Mat4& matrix);
