#pragma once

// Writes the scene, or its current object, as a model file.

#include "engine/edit/core/edit.h"
#include "engine/formats/model/model_files.h"

struct SceneRecord;

enum class ExportType {
    OwnMesh = 0,
    Asc = 1,
    Studio = 2,
    Pcb = 3,
    Erl = 4,
    Tri = 5, // these two are made of a camera's view: see vector_frames.h
    Swf = 6,
    FaceMeasures = 9,
    DirectX = 16,
    Xml3d = 22,
    BinaryMesh = 23,
    CHeader = 24,
    Stl = 25, // of the current world object
    SceneText = 26,
    Obj = 27,
    Gltf = 28, // of the current object, in a folder
    Fbx = 29,
    Ply = 32, // these two of the current object
    PlyPointCloud = 33,
    ObjWithTextures = 34,
};

struct UnsavedExport {
    std::vector<ModelFile> files;
    std::string remark; // what the user has to know of them, as the end of a tip
};

struct ModelExportOptions {
    ExportType exportFormatType = ExportType::OwnMesh;
    std::string path;
    bool exportTextureNames = false; // .3D and PCB files list a material for each texture
    bool exportKeepMapping = false;  // .3D, ASC and PCB files: v runs down, as in the scene
    // Gets the files instead of the disk, for a caller who asks before any is replaced.
    std::shared_ptr<UnsavedExport> unsavedFiles = {};
};

// "obj", in lower case.
std::string_view ExportExtensionWord(ExportType type);
// With the type's ending, unless it has it.
std::string CompletedExportPath(ExportType type, std::string_view path);

// Why the scene gives no such file; empty: it does.
std::string ExportRefusal(const SceneRecord& scene, ExportType type);

// Long work that changes nothing in the scene, and replaces files without asking. A relative path
// starts at the project's folder.
Outcome ExportModelFile(Edit& edit, const ModelExportOptions& options);

// The paths of the files in the folder whose contents would be lost by saving these.
std::vector<std::string> FilesLostBySaving(std::string_view folder,
                                           std::span<const ModelFile> files);

// Saves what a writer made, and tells how that went, with the remark. No files: the model was too
// large.
Outcome SaveExportedFiles(std::string_view folder, std::span<const ModelFile> files,
                          const std::string& remark = {});
