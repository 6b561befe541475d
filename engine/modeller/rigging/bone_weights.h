#pragma once

// Which bones the vertices of a mesh follow, and how much. The weights of a vertex always sum to 1,
// and bones that it doesn't need are 0 with the weight 0.

#include <optional>
#include <string>
#include <vector>

#include "engine/animation/skeleton.h"

struct Object3D;
struct ObjectVertex;

// The selected faces (mark) with their corners, or the selected vertices (keyFlag).
enum class PartKind { Faces, Vertices };

// For each vertex, whether it is selected or a corner of a selected face.
std::vector<char> SelectedVertices(const Object3D& object, PartKind kind);

// ---- To one bone

void BindVertexToBone(ObjectVertex& vertex, int bone);
void BindAllVertices(Object3D& object, int bone);
void BindSelection(Object3D& object, int bone, PartKind kind);
// With all faces that the map connects to the selected ones.
void BindTaggedFacesToBone(Object3D& object, int bone);
// Leaves the selected faces their first bone; without any the selected vertices, or all.
void KeepFirstBone(Object3D& object);

// ---- By the bones' places

// 0.9 to the nearest pivot and 0.1 to the next.
void BindVerticesToNearestNodes(Object3D& object, const Skeleton& bones);

// By how far the vertex lies from the bones themselves, which reach from their joint to those below
// it. Neighbours of the nearest bone share it around their joint.
void WeightVerticesByDistance(Object3D& object, const Skeleton& skeleton);

enum class WeightScope { All, SelectedVertices }; // All also ends the selection

// Around each joint, vertices of a bone with a single child and of its parent follow both.
void BlendJointWeights(Object3D& object, const Skeleton& bones, WeightScope scope);
// The same where the current pose has moved them.
void BlendPosedJointWeights(Object3D& object, Skeleton& skeleton, WeightScope scope);
// Vertices near the middle of a bone follow it alone, the others also its parent and only child.
void WeightVerticesBySkeleton(Object3D& object, const Skeleton& skeleton, WeightScope scope);
// From a quarter of each bone with a single child on, vertices go over to the child.
void BlendAlongBones(Object3D& object, const Skeleton& bones);

// ---- Over the mesh

// Where vertices of different bones meet, both follow both. Ends the selection.
void SmoothBoneWeights(Object3D& object);
void SmoothSelectedBoneWeights(Object3D& object, PartKind kind);

// ---- Numbers and weights as they are

void HalveWeights(Object3D& object, PartKind kind); // between the first two bones
void ExchangeFirstBones(Object3D& object, PartKind kind);
void KeepTwoStrongestBones(Object3D& object);

// Selects what follows this bone first, beside what is selected or instead.
void SelectFacesOfBone(Object3D& object, int bone, bool adds);
void SelectVerticesOfBone(Object3D& object, int bone, bool adds);

// A line for the number of bones in the set, and one for each vertex.
std::string DescribeBoneWeights(const Object3D& object, int boneCount);
