#pragma once

// Wavefront OBJ files with their MTL libraries of materials. Up is +y.

#include "engine/formats/model/model_files.h"

// An object ends where new vertices follow faces, unless the file mixes the two all along. A file
// without faces is a point cloud. With the flag, a comment "# position x,y,z" moves all objects.
ModelResult ReadObjFile(const ModelSource& source, bool usePositionComment = true);

// The file of this name, with a group for each node. With the flag also its MTL library and a PNG
// file for each texture that has pixels and whose id a face names.
std::vector<ModelFile> WriteObjFile(const ModelScene& scene, std::string_view fileName,
                                    bool withTextures);
