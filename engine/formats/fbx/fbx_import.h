#pragma once

// Reads FBX files of versions 6 and 7, binary and text. A metre of the file becomes one unit.
//
// Each model with a mesh becomes a node, whose object stands at the model's place. The skinned ones
// together become one more node, "COMPILED TREE (n)", with a skeleton whose keys are the takes (see
// fbx_takes.h); their own nodes stay as alternatives without bones. In a text file with a single
// skinned mesh that mesh's own node gets the skeleton. Limbs without any mesh are shown as boxes.

#include "engine/formats/model/model_files.h"

ModelResult ImportFbx(const ModelSource& source);
