#pragma once

// Moves an added object as far as the objects around it let it.

#include <cstdint>
#include <memory>

#include "engine/mesh/prop.h"

struct SceneRecord;

// The shape of an object as a body. Kept from one move to the next it saves building it anew.
struct CollisionMoveBody {
    uint64_t meshStamp = 0; // state of the mesh that it was made from
    Prop prop;
};

// What is in the way stops the object, or it slides along it and may turn. `body` is null at first.
void MovePhysicCollision(SceneRecord& scene, int addedObject, const Vec3& displacement,
                         std::unique_ptr<CollisionMoveBody>& body);
