#pragma once

// From the textures of a model to the slots of a scene, and back.

#include <map>

#include "engine/formats/model/model_scene.h"

struct SceneRecord;

// The slots that the faces of a material get; -1: it has no second texture.
struct MaterialSlots {
    int first = 0, second = -1;
};

struct ImportedTextures {
    std::map<int, MaterialSlots> ofMaterial; // by its id
    int withoutRoom = 0;                     // pictures for which no slot was free
};

// Puts the used textures that have pixels into free slots, which join those that were added before.
// Equal ones share one of these. With the flag, or if none is free, also one that the scene has.
ImportedTextures AddModelTextures(SceneRecord& scene, const ModelScene& model, bool shareOldSlots,
                                  std::vector<int>& added);

// Turns the faces' materials into slots. Those without a texture get slot 0, or with the flag keep
// their number if a slot can have it.
void AssignTextureSlots(Object3D& mesh, const ImportedTextures& textures, bool preserveIndices);

// Adds the pictures that the model's faces name, each with its slot as the id.
void AddSlotPictures(ModelScene& model, const SceneRecord& scene);
