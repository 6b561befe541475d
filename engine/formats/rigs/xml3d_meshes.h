#pragma once

// XML3D, the system's text format for meshes, in its own axes. A mesh may link a skeleton file.

#include "engine/formats/model/model_files.h"

// The submeshes of each mesh become one node "OBJECT n".
ModelResult ImportXml3dMesh(const ModelSource& source);

// The file of this name, then "objectN.skeleton.xml" for each node that has a skeleton.
std::vector<ModelFile> ExportXml3dMesh(const ModelScene& scene, std::string_view fileName);
