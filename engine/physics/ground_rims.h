#pragma once

// Rims: edges at which the ground ends, or bends away sharply. They hold what reaches over them,
// such as a crate on two rails: no edge of the crate goes through the rails' faces.

#include <cstdint>
#include <vector>

#include "engine/physics/physics_world.h"

struct Object3D;

// In shares of a way.
struct WayPart {
    float from = 0, to = 1;

    bool IsEmpty() const { return !(from < to); }
};

// Of each face: bit e is set if its edge from corner e to the next one is a rim.
std::vector<uint8_t> FindRims(const Object3D& object, const WorldMesh& mesh);

// Whether the body lies on a rim of this face, whose front its middle is on.
bool RimsTouchProp(const StaticMeshCollider& collider, int face, const Prop& prop,
                   CollisionMode mode, CollisionWorker& worker);

// Whether a body that stands above a rim of this face only reaches a little below it, as on the
// next of some tiles: the side of the tile mustn't stop it. The point is on the face.
bool GrazesRim(const StaticMeshCollider& collider, int face, const Prop& prop, const Vec3& middle,
               const Vec3& point);
