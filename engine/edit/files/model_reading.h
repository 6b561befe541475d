#pragma once

// What comes before a model is put into a scene: reading its file, choosing its objects and loading
// their pictures. None of it sees the scene, so it may run on any thread.

#include "engine/formats/all/model_import.h"

// ImportModelFile, which here also takes projects: it lists their objects, with their textures.
ModelImport ReadModelOrProject(std::string_view path, const ImportOptions& options = {});

// The places in model.names of all that belongs to the whole model; of a model whose names are
// keys, the first.
std::vector<int> WholeModelNames(const ModelImport& model);
// These and no others. Places that don't exist are ignored.
void SelectImportNames(ModelImport& model, std::span<const int> places);
// In the order of the file. Where the names are keys, the one node.
std::vector<const ModelNode*> SelectedNodes(const ModelImport& model);

// Gives the textures that the selected nodes show their pixels, as texture slots hold them, and
// marks them as used. Lists those that can't be read, and those that find no room: a small file can
// hold pictures of many GB. The room, in bytes, becomes less by what they take.
void LoadSelectedPictures(ModelImport& model, uint64_t& room);
