#pragma once

// The libraries of materials that OBJ files name.

#include "engine/formats/model/model_files.h"

struct MtlMaterial {
    std::string name;
    std::string texture; // from the model's folder; empty: none
    std::optional<Vec3> diffuse;
    ColourScale scale = ColourScale::Screen; // of the colour
};

// The materials of all libraries, in their order. Those that are missing get a remark.
std::vector<MtlMaterial> ReadMtlFiles(const ModelSource& source,
                                      const std::vector<std::string>& libraries,
                                      ModelResult& result);
