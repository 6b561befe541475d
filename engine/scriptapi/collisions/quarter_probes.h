#pragma once

// Meshes that are lifted by the quarter grid before they are probed.

#include "engine/scriptapi/collisions/probes.h"

// The arguments from `dec` to `coo`; see docs/script-functions/collisions.md.
struct QuarterPatch {
    Vec3 lift;         // way of a vertex where the grid holds 1
    Vec3 corner, size; // of the rectangle that the grid covers, in the object's space
    Vec3 position;
    Vec3 rotation;
    float easing = 0;
};
QuarterPatch PatchOf(const ScriptCall& call, int first);

// Nothing beyond this square around its position is tested.
inline bool IsNearPatch(const QuarterPatch& patch, const Vec3& point) {
    return IsInSquare(point, patch.position, Vec3Length(patch.size) * 0.5f);
}

// Lifted, turned and moved.
SceneMesh LiftedMesh(const ScriptCall& call, ObjectRef object, const QuarterPatch& patch,
                     bool lowDetail = false);
