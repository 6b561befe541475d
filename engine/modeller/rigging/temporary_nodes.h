#pragma once

// Temporary nodes: the bones that a user places and links one by one, before they become the tree
// that poses the object. Node 0 is the root of it.

#include <memory>
#include <optional>
#include <string>

#include "engine/animation/skeleton.h"

struct Object3D;

constexpr int maximumNodes = 256; // of an object

// The middle of the selected faces and vertices; nothing: there are none.
std::optional<Vec3> SelectionCentre(const Object3D& object, bool ofFaces, bool ofVertices);

// Without links. False: there are 256.
bool AddNode(std::unique_ptr<Skeleton>& nodes, const Vec3& pivot);

// Its children and vertices go to its parent. A root gives way to its only child; one with several
// loses those that have no children themselves, and stays if more than one is left. After the last
// node there is no set any more. False: there is no such node.
bool DeleteNode(Object3D& object, std::unique_ptr<Skeleton>& nodes, int node);

// ---- Between the two forms. Both keep names, poses and keys; vertices follow new numbers.

// The names of nodes that can't be reached from the root: they would be lost in the tree.
std::string LooseNodes(const Skeleton& nodes);
// Rings are opened. Null: some nodes are loose.
std::unique_ptr<Skeleton> MakeTreeOfNodes(const Skeleton& nodes, const Object3D& object);
// Null: the tree has more than 256 bones.
std::unique_ptr<Skeleton> MakeNodesOfTree(const Skeleton& tree, Object3D& object);
