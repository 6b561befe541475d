#pragma once

// Projects store only what plants grow from. This makes their meshes.
//
//     scene.vegetals.push_back(NewVegetal(plant)); // its params, position and options
//     GrowVegetals(scene, std::ssize(scene.vegetals) - 1);

#include "engine/scene/scene_project.h"
#include "engine/scene/vegetation_object.h"

struct SceneRecord;

// Makes the meshes and boxes of one form from its params, metaballTrunk and windMode, and takes the
// textures of its params. It has no buffers then. Any thread.
void GenerateVegetation(VegetationObject& plant, int seed, bool coarse);

// Both forms, as copies of this one.
Vegetal NewVegetal(const VegetationObject& plant);

// Gives the plants from this one on new meshes, on all processors, and buffers if the scene has a
// device. A plant that differs from an earlier one in its textures alone shares its meshes.
void GrowVegetals(SceneRecord& scene, int first = 0);
