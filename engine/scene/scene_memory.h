#pragma once

// How much memory a scene takes, roughly, for the editor's panels. Bytes, as doubles.

#include "engine/scene/scene_record.h"

struct SceneObjectBytes {
    double world = 0, added = 0;               // meshes
    double worldBuffers = 0, addedBuffers = 0; // what the graphics card has of them
    // Lower-detail versions of added objects, and the meshes of those that have one.
    double lods = 0, objectsWithLod = 0;
};

// Adds those of the scene.
void SceneObjectMemory(const SceneObjects& scene, SceneObjectBytes& sum);

enum class TextureMemory { Device = 0, Pixels = 1 }; // with smaller versions of each, or without

double SceneTextureMemory(const SceneRecord& scene, TextureMemory kind);
