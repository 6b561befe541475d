#pragma once

// Writes binary FBX files of version 7400, with z up and a metre to the unit.

#include <optional>
#include <string>
#include <vector>

#include "engine/formats/model/model_clips.h"
#include "engine/formats/model/model_files.h"

constexpr const char* fbxTakeName = "Brackfen Take";
constexpr float secondsOfFbxKey = 0.25f;

struct FbxExportOptions {
    std::string fileName; // without its folder; the pictures are named after it
    bool textures = true; // else the file names its pictures, but they are not written
    // Each becomes a take. Skeletons that none of them moves keep their current pose.
    std::vector<ModelClip> clips = {};
};

// Every node with an object becomes a mesh with the object's name, and its skeleton a skin with
// limbs. Faces must run as model_scene.h says: turn those of plain and exterior world objects round
// first. Vertex keys that a clip shows become shapes. The FBX file comes first, then a PNG file for
// each picture in use, which it also embeds. No value: the file would have 4 GiB or more.
std::optional<std::vector<ModelFile>> ExportFbx(const ModelScene& scene,
                                                const FbxExportOptions& options);
