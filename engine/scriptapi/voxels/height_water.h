#pragma once

#include <memory>

#include "engine/scriptapi/arguments/handlers.h"

struct Object3D;

// A run share of each scene: the water that was made of its voxel object last. The physics
// environment holds it, too.
struct HeightWater {
    std::shared_ptr<Object3D> mesh; // null: there is none
    bool followsVoxelObject = false;
};

// Brings the water to the heights of the current scene's voxel object, if both have the same size.
void UpdateHeightWater(const ScriptCall& call);
