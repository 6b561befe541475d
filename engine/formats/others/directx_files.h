#pragma once

// DirectX .x files in their text form. Up is +y, and the axes are left-handed.

#include "engine/formats/model/model_files.h"

// One object for each mesh, placed by its frames; what skins and animations move is one object with
// bones. Where no material has a picture or a colour, the faces keep the numbers of their
// materials.
ModelResult ImportDirectXText(const ModelSource& source);

// A frame with a mesh for each node. The materials are white; their numbers are the faces'
// textures.
std::vector<uint8_t> WriteXTextFile(const ModelScene& scene);
