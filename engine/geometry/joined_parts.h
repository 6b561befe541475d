#pragma once

// Objects of several closed parts, such as merged primitives, as one body.

#include <memory>

#include "engine/mesh/packed_mesh.h"
#include "platform/jobs/jobs.h"

struct Object3D;

// A copy in which parts that run through each other, or stand within each other, are one: what lies
// inside of it is gone, and it is closed. The walls of cavities stay. Only parts that come near
// this box, in the world, are joined. The object's normals have to point outward.
//
// Null: there is nothing to join, the object is open, or the operation was cancelled.
std::unique_ptr<Object3D> WithJoinedParts(const Object3D& object, const PositionBox& near,
                                          JobControl* control = nullptr);
