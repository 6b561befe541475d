#pragma once

// The boxes that an object's parts fit into, each lying the way its part does, and simple meshes
// made of them. Selected faces alone count, if there are any.

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "engine/math/vectors.h"

struct BoundingTreeNode;
struct Object3D;

// Around these points: along their principal directions or, if that takes less room, along the axes
// of their space.
std::unique_ptr<BoundingTreeNode> FitSmallestBox(std::span<const Vec3> points);

struct PartBox {
    Vec3 centre;                // in the object's space
    std::array<Vec3, 3> halves; // from there to the middles of three sides
};

// Up to 4, or up to 16. Parts without a volume have none of their own.
std::vector<PartBox> FindPartBoxes(const Object3D& object, bool isDeep);

// One mesh, with the boxes at this scale about their centres.
std::unique_ptr<Object3D> BuildPartBoxes(const std::vector<PartBox>& boxes, float scale);

// ---- What carries the picture of an object that is seen from afar. It stands at its place.

// Four crossed cards, seen from both sides.
std::unique_ptr<Object3D> BuildStarCards(const Object3D& object);
// The boxes of its parts.
std::unique_ptr<Object3D> BuildCarrierBoxes(const Object3D& object);

// Two crossed cards through the box of the faces with a tag, which lies the way they do or, with
// axisAligned, upright. They hang on the first bone. Null: no face has one.
std::unique_ptr<Object3D> CreateStarImpostorCards(bool axisAligned, const Object3D& object);
