#pragma once

// PCB files, with z up: i32 size | i32 packed size | a zlib stream of chunks that start with their
// names. Textures, materials and topologies (meshes) have ids, by which placed meshes name them.

#include "engine/formats/model/model_files.h"

// A node for each placed mesh, with its frames, and with a skeleton where its topology has bones.
ModelResult ReadPcbFile(const ModelSource& source);

// A topology and a placed mesh for each node, where it stands. Empty: it would have 2 GiB or more.
std::vector<uint8_t> ExportPcbFile(const ModelScene& scene);
