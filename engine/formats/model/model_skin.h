#pragma once

// From the skins of model files, which give a matrix for each joint, to skeletons and back.

#include <span>
#include <string>
#include <vector>

#include "engine/animation/skeleton.h"
#include "engine/mesh/vertex_helpers.h"

struct ModelNode;
struct ModelResult;
struct Object3D;
struct ObjectVertex;

struct ModelJoint {
    std::string name;
    int parent = -1; // another joint; -1: none
    Vec3 pivot;      // in the object's space at rest
};

// Bone i is joint i; at most maximumBones - 1 joints. Where they form several trees, a bone "root"
// is added above these. Children beyond the number that a bone can have go to one of their
// siblings.
Skeleton BuildModelSkeleton(std::span<const ModelJoint> joints);

// The pivots stand in the model, as the object's vertices did before the node got it.
void GiveModelSkeleton(ModelNode& node, Skeleton skeleton);

// Stores the pose in which each bone takes a point of the object at rest by its matrix. Bones
// without a matrix stay at rest, whatever their parents do. Shear, which no pose has, is lost.
void StoreSkinMatrices(Skeleton& skeleton, int key, std::span<const Mat4> matrices);

// Tells where each of several begins and how long it lasts.
void RemarkOnTakes(std::span<const AnimationTake> takes, ModelResult& result);

constexpr int maximumModelBones = 255; // of an object that is imported

// Takes so many ends out of the trees, always the lightest, whose weight its parent takes over. So
// the others move as before. A parent of -1: it has none.
void DropLightestEnds(std::span<const int> parents, std::vector<float> weights, int count,
                      std::vector<char>& isInTree);
// The same for an object with too many bones: their vertices follow their parents.
void LimitBones(Object3D& object, Skeleton& skeleton, ModelResult& result);

// Where the joints of a skin take one vertex: sums by their weights.
struct SkinBlend {
    Vec3 place, normal;
    float weight = 0;
};
// Weights that BindVertex leaves out don't count here either.
void AddJoint(SkinBlend& blend, const ObjectVertex& bound, const Mat4& matrix, float weight);
// Without joints the vertex stays.
void PlaceVertex(ObjectVertex& vertex, const SkinBlend& blend);
