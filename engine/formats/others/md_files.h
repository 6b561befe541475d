#pragma once

// MD2 and MD3 files: characters with all their vertices stored for each frame. Up is +z. Both give
// one object with a named vertex key for each frame, in the shape of the first.

#include "engine/formats/model/model_files.h"

constexpr float mdImportScale = 0.05f;

ModelResult ReadMd2(const ModelSource& source, float scale = mdImportScale);
// All surfaces are joined; each has a material of its own.
ModelResult ReadMd3(const ModelSource& source, float scale = mdImportScale);
