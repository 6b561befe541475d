#pragma once

// Where the models of an FBX file are, as it was saved and at any moment of a take.

#include <vector>

#include "engine/formats/fbx/fbx_import_state.h"

// From a model's mesh to the model's own space.
Mat4 FbxGeometricMatrix(const FbxTransform& transform);

// Of every slot, from its own space to the file's world. Without a take: as the file was saved.
std::vector<Mat4> ComputeFbxWorldMatrices(const FbxImportState& state,
                                          const FbxTake* take = nullptr, double time = 0);
