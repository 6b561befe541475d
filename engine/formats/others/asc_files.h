#pragma once

// The text form of 3D Studio meshes. Up is +z.

#include "engine/formats/model/model_files.h"

// A file without named objects is a point cloud: "x y z red green blue" on each line.
ModelResult ReadAscFile(const ModelSource& source);

std::vector<uint8_t> WriteAscFile(const ModelScene& scene);
