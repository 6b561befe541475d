#pragma once

// A BSP tree: the planes of faces divide space again and again, until every part lies wholly inside
// or outside the volume that the faces enclose. Trees also stand for volumes without an end, such
// as all that lies over a face.
//
// Planes have their front where their normal points. A tree is used by one thread at a time.

#include <array>
#include <span>
#include <vector>

#include "engine/math/vectors.h"
#include "platform/jobs/jobs.h"

struct Object3D;

// Parts of space that no plane divides further.
constexpr int outsideLeaf = -1;
constexpr int insideLeaf = -2;

struct PartitionNode {
    Vec3 normal;
    float distance = 0;      // a point p lies normal . p + distance in front of the plane
    int front = outsideLeaf; // another node or a leaf
    int back = insideLeaf;
};

// A vertex of a face set that is cut. The first ones are those of the object.
struct CutVertex {
    Vec3 position, calcPosition; // planes are compared with the latter
    Vec2 map;
    int source = 0; // vertex of the object; of a new one, the nearer end of its edge
    // A new one lies between two others; -1: it is the object's.
    int from = -1, to = -1;
    float along = 0;
};

constexpr int cutFaceInside = -1;
constexpr int cutFaceOutside = -2;

struct CutFace {
    std::array<int, 3> vertices = {};
    int source = 0;       // face of the object
    int tag = 0;          // CutFacesByTree leaves cutFaceInside or cutFaceOutside in it
    bool isSplit = false; // a plane cut it from a larger one
};

struct FacePartitionTree {
    std::vector<PartitionNode> nodes; // the root first; none: nothing lies inside
    std::vector<Vec4> planes;         // see CollectPartitionPlanes

    // The face set at work: see face_cutting.h.
    std::vector<CutVertex> cutVertices;
    std::vector<CutFace> cutFaces;

    float buildScale = 1;    // of TINY_EPSILON, when booleans build the tree
    bool sliceFaces = false; // booleans cut by every plane, not only by those that a face reaches
    bool groupFaces = false; // connected faces in one plane count as one
};

// ---- Building

// Takes the faces with the tag 0 and leaves their numbers from 1 in the tags; faces in one plane
// share one if the tree groups them. Faces with a short edge or nearly without an angle are left
// out. An orientation of -1 turns the planes round. Faces less than buildScale * TINY_EPSILON
// behind a plane count as in front of it. Updates the object's calculated positions.
//
// Faces divide space in a mixed order, which is always the same for a mesh. Large round objects
// take long, since all of their faces lie behind each other. A cancelled tree is empty.
void BuildFacePartitionTree(FacePartitionTree& tree, Object3D& object, float orientation,
                            float buildScale, const JobControl* control = nullptr);

// The planes through a point and the edges of polygons, which hold vertices of the object.
void BuildEdgePlaneTree(FacePartitionTree& tree, const Object3D& object,
                        std::span<const std::vector<int>> polygons, float normalFactor,
                        float buildScale, const Vec3& centre);

// What lies over or under a face, however far.
void BuildFacePrismTree(FacePartitionTree& tree, const Object3D& object, int face);
void BuildQuadPrismTree(FacePartitionTree& tree, const Vec3& direction,
                        const std::array<Vec3, 4>& corners);

// Empties the tree and its planes; the face set stays.
void ClearFacePartitionTree(FacePartitionTree& tree);

// ---- Asking. Points up to threshold in front of a plane count as behind it.

bool IsInsidePartition(std::span<const PartitionNode> nodes, const Vec3& point, float threshold);

// A point on a plane counts as in front of it.
bool IsPointInsidePartition(const FacePartitionTree& tree, const Vec3& point);

// By the middle of the face. The scale decides about faces in a plane: at -1 they count as in front
// of it, at 1 as behind it.
bool IsFaceCentroidInside(const FacePartitionTree& tree, const std::array<Vec3, 3>& corners,
                          float thresholdScale);
