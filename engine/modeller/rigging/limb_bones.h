#pragma once

// Finds bones in the shape of a part of a mesh: boxes that lie along the part show where its joints
// are.

#include "engine/animation/skeleton.h"
#include "engine/modeller/rigging/bone_weights.h"

struct Object3D;

struct LimbPart {
    std::vector<char> isInside; // of each face
    int parent = -1;            // bone that the chain hangs on; -1: on none
};
LimbPart WholeMesh(const Object3D& object);
LimbPart SelectedPart(const Object3D& object, PartKind kind); // faces with any selected vertex

enum class LimbShape {
    TwoJoints,   // "Jacobi pivots and Links"
    HipShoulder, // three, from beyond the lowest y
    FourJoints,  // one for each quarter
    ArmOrLeg     // three; the middle ones where a limb is thin
};

// Adds a chain of new bones to the set and binds the part's vertices to them. False: the part has
// no such shape, or the set is full, and nothing changed.
bool AddLimbBones(Object3D& object, Skeleton& bones, const LimbPart& part, LimbShape shape);
