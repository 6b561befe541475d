#pragma once

// The bones that the editor's bone tools work on: a Skeleton whose root is the first bone, and the
// mesh that follows it. Bones that nothing lists as a child stay in it until the user links them.
//
// Every edit ends with true parents, and all four bones of every vertex follow their new numbers.
// What an edit refuses leaves everything as it was.

#include <memory>

#include "engine/animation/skeleton.h"
#include "engine/mesh/object3d.h"

// ---- Reading. Child lists may go round in a ring.

// For each bone, whether it is the start or below it.
std::vector<char> MarkBoneSubtree(const Skeleton& bones, int start);
std::vector<int> CollectBoneAncestors(const Skeleton& bones, int bone); // the bone first
// How many bones follow one another below this one without a branch.
int CountSingleChildChain(const Skeleton& bones, int bone);
// How far the tree below the bone reaches along its bones. What an earlier branch reached goes on
// into the next.
float BoneReach(const Skeleton& bones, int bone);
std::vector<int> UnlinkedBones(const Skeleton& bones); // that the first bone doesn't reach

// ---- Numbers

// Every bone's parent is the one that lists it, and the first bone is the root.
void RebuildBoneParents(Skeleton& bones);
// Vertices that name bone b name newIds[b] from now on; -1 stands for the first bone. What names no
// bone of the list stays.
void RemapVertexBones(Object3D& object, const std::vector<int>& newIds);

enum class GapFilling { LastBone, NextBones };
// heirs[b] is b for the bones that stay; the others go, and leave their vertices to their heir.
void RemoveBones(Object3D& object, Skeleton& bones, const std::vector<int>& heirs,
                 GapFilling filling = GapFilling::LastBone);

// ---- Fewer bones

// False: the bone is linked and has children, or doesn't exist.
bool RemoveLeafBone(Object3D& object, Skeleton& bones, int bone);
// Removes the ends that no vertex follows.
void RemoveUnusedBones(Object3D& object, Skeleton& bones);
// The bone takes over the vertices of all bones below it.
void CollapseBoneSubtree(Object3D& object, Skeleton& bones, int bone);
// Takes one bone out of a chain, whose parent takes over its vertices. False: it is no first child,
// or hasn't a single child itself.
bool RemoveBoneKeepChild(Object3D& object, Skeleton& bones, int bone);
// Removes the straightest joint before a bone that is shorter than this share of the object's
// radius. False: there is none.
bool RemoveShortStraightBone(Object3D& object, Skeleton& bones, float shareOfRadius);
constexpr float shortBone = 0.1f, ratherShortBone = 0.25f;
// The children of the son, and its vertices, go to the node. Numbers the bones anew from the root.
bool MergeSonNode(Object3D& object, Skeleton& bones, int node, int son);

// ---- Other trees

// Puts a bone before each middle bone of a chain. False: there would be too many.
bool SplitBoneJoints(Skeleton& bones);
// The bone becomes the first one and the root of its tree.
void MakeBaseBone(Object3D& object, Skeleton& bones, int bone);

// ---- Two objects

struct SeparatedBones {
    std::unique_ptr<Object3D> rest, part;
    Skeleton restBones, partBones;
};
enum class BoneSeparation { Done, IsRoot, NothingLeft };
// Divides the object into the faces around a subtree, whose root becomes the part's first bone, and
// the others. NothingLeft: one of both would have no faces.
BoneSeparation SeparateBoneSubtree(const Object3D& object, const Skeleton& bones, int bone,
                                   SeparatedBones& separated);
