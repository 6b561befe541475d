#pragma once

// Reads Blender files up to version 3: meshes as they are without their modifiers, their pictures
// or colours, and armatures at rest.
//
// Each mesh object becomes a node "OBJn (vertices/faces)". The meshes that one armature bends
// become one node "TREE (vertices/faces)" with its skeleton; where they are several, their own
// nodes stay as alternatives without bones. So do meshes that no object shows.

#include "engine/formats/model/model_files.h"

ModelResult ImportBlendScene(const ModelSource& source);
