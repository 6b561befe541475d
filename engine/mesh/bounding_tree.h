#pragma once

// Oriented bounding boxes, which lie the way their faces do, and trees of such boxes.
//
// The axes of a box are the principal directions of the faces' corners, in no order of size. Each
// operation takes the faces with a tag.
// Without any face the result is an empty, upright box at the origin.

#include <memory>

#include "engine/mesh/prop.h"

struct Object3D;

// ---- Trees. Boxes are divided across their longest axis, as many times as `levels` says; 0: one
// box. A half without faces is null.

// Faces that cross or touch the dividing plane belong to both halves. A box with fewer than 8 faces
// wholly in front of the plane stays whole.
std::unique_ptr<BoundingTreeNode> BuildBoundingTree(const Object3D& object, int tag, int levels);

// ---- Single boxes

std::unique_ptr<BoundingTreeNode> ComputeTaggedFacesBox(const Object3D& object, int tag);
// The same for each tag from 0 to count - 1, in one pass over the faces.
std::vector<BoundingTreeNode> PrincipalBoxesOfGroups(const Object3D& object, int count);

// The axis along which the box reaches farthest, 0 to 2; of equal ones the last.
int LongestAxis(const BoundingTreeNode& box);
