#pragma once

// Names the bones of a figure's tree after its limbs, by where they stand: "basin", "torso",
// "L_hand" ... Gaits and animations from files look for these names.

#include "engine/animation/skeleton.h"

struct Object3D;

enum class LeftSide { Positive, Negative }; // on x, or on z for figures that look along x

enum class BipedNaming {
    Done,
    Rerooted, // and the basin is the root now, or its only child
    NoTorso   // nothing was named
};
BipedNaming NameBipedNodes(Object3D& object, Skeleton& skeleton, LeftSide left);

void ResetNodeNames(Skeleton& skeleton);
