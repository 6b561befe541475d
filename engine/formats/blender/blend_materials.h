#pragma once

// From the materials and images of a Blender file to those of a ModelScene.

#include <map>

#include "engine/formats/blender/blend_file.h"
#include "engine/formats/model/model_files.h"

struct BlendMaterials {
    // The scene's material for each image or material that faces have asked for, by its block.
    std::map<int, int> ids;
    ColourScale scale = ColourScale::Light; // of their colours
};

// Those of the file, before any was asked for.
BlendMaterials FindBlendMaterials(const BlendFile& file);

// The material with this number of an object, which may be missing, and its mesh.
BlendRecord FindBlendMaterial(const BlendRecord& object, const BlendRecord& mesh, int number);

// The id for faces that show this image or material, which is added when it is new. A material
// shows its picture, else its colour. -1: the record is missing.
int BlendMaterialId(const BlendRecord& look, BlendMaterials& materials, ModelResult& result);
