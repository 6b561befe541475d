#pragma once

// Binary mesh files (MESH), with y up. Their chunks are those of mesh_chunks.h.

#include "engine/formats/model/model_files.h"

// Each mesh becomes a node "MESHn", or with a linked skeleton "SKELETONMESHn". The tag of a face is
// the number of its submesh.
ModelResult ImportBinaryMesh(const ModelSource& source);

// A mesh "objectN" for each node, where it stands, without bones.
std::vector<uint8_t> ExportBinaryMesh(const ModelScene& scene);
