#pragma once

// An object that others collide with and that no force moves.

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/mesh/world_mesh.h"

struct BoxTree; // engine/geometry
struct Object3D;

struct StaticMeshCollider {
    Object3D* object = nullptr; // not owned
    Mat4 matrix;                // from the object to the world
    float restitution = 0;      // negative: water, and minus its viscosity
    float friction = 0;
    bool active = false;

    // ---- Of the physics

    int index = 0; // in its world's list
    // Where the object stood at the end of the last step, and where it goes in the next. Rotations
    // are Euler degrees.
    Vec3 previousPosition, previousRotation;
    Vec3 position, rotation;
    bool movedBefore = false;  // in the last step
    bool moving = false;       // in the running step
    Mat4 startPlace, endPlace; // of the object in that step, if it moves
    Mat4 earlierPlace;         // where it came from to startPlace
    // By RefreshStaticMeshCollider. Set `refreshed` back and reset the tree after changing the
    // object.
    bool refreshed = false;
    WorldMesh worldMesh;
    Mat4 toObject;                      // from the world
    std::shared_ptr<BoxTree> tree;      // over the faces, in the object's space
    std::vector<uint8_t> rims;          // of the faces (ground_rims.h); empty: of water
    std::array<float, 3> treeKeys = {}; // the physics keys of its object and their blend, for it
};
