#pragma once

// The one way from a model file of any format to what the user can choose from. It changes no
// scene, writes no file, and may run on any thread.

#include <map>

#include "engine/formats/erl/erl_files.h"
#include "engine/formats/model/model_files.h"

struct ImportOptions {
    bool usePositionComment = true; // of OBJ files
    int erlDivision = ErlSettings().erlDivision;
};

struct ImportName {
    std::string text;
    int node = 0; // place in the scene's nodes
    int key = -1; // in the single-object mode, the object's vertex key
    bool selected = false;
};

// How much a figure of a project reflects, up to 255, and what.
struct ModelReflection {
    int factor = 0;
    int material = 0; // its id
};

// The nodes have no parents and no transforms of their own: each object's position and rotation say
// where it stands. A face whose `nt` is no material's id has no texture. The textures' files are
// looked for (foundPath) but not loaded, and ModelSceneAddGroup is still to come.
struct ModelImport {
    ModelScene scene;
    std::vector<ImportName> names;
    std::map<int, ModelReflection> reflections; // by the ids of the nodes that have one
    bool singleObjectMode = false;              // one object, whose keys are the names
    std::string error;                          // the message when the file was refused; else empty
    std::vector<std::string> remarks;
    std::vector<std::string> missingPictures;
    // Of those that are shown; filled when the pictures are loaded.
    std::vector<std::string> unreadablePictures, picturesWithoutMemory;
};

// Chooses the reader by the path's ending.
ModelImport ImportModelFile(std::string_view path, const ImportOptions& options = {});
// The same without the disk: no pictures are looked for.
ModelImport ImportModelSource(const ModelSource& source, const ImportOptions& options = {});

// The endings that have a reader, in upper case.
std::vector<std::string_view> ModelFileEndings();
bool IsModelFile(std::string_view path);

// One message with the remarks and the pictures that can't be shown; empty: there is nothing to
// say.
std::string ImportRemarksText(const ModelImport& model);
