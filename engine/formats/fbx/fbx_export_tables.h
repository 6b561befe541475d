#pragma once

// What the sections of one written FBX file share.

#include <cmath>
#include <map>
#include <string>
#include <vector>

#include "engine/formats/fbx/fbx_curves.h"
#include "engine/formats/fbx/fbx_export.h"
#include "engine/formats/fbx/fbx_write_nodes.h"
#include "engine/formats/model/model_clips.h"

// What moves one property of a model or a shape.
struct FbxCurveNodeIds {
    int64_t node = 0, layer = 0, target = 0;
    std::string_view property;
    std::vector<std::pair<int64_t, std::string_view>> curves; // with the axis that each moves
};

struct FbxExportBone {
    int id = 0;       // in its skeleton
    int parent = -1;  // likewise
    std::string name; // no other model of the file has it: programs find models by their names
    int64_t attribute = 0, model = 0;
    int64_t cluster = 0; // 0: it moves no vertex
};

// A vertex key.
struct FbxExportShape {
    int key = 0;
    int64_t geometry = 0, channel = 0;
};

struct FbxExportMesh {
    int number = 0; // of the node in its scene
    const ModelNode* node = nullptr;
    const Object3D* shown = nullptr; // see ShownMesh
    std::string name;                // as that of a bone
    Mat4 toFile;                     // from the object's space to the file's world
    int64_t geometry = 0, model = 0, skin = 0;
    std::vector<FbxExportBone> bones; // those of its skeleton's tree, in the order of their ids
    int limbsOf = -1; // the earlier mesh whose limbs move this one, too; -1: it has its own
    int64_t blendShape = 0;
    std::vector<FbxExportShape> shapes; // none: no clip shows its vertex keys
};

struct FbxExportPicture {
    std::string fileName; // empty: there is none
    std::vector<uint8_t> content;
    std::string_view property; // of the material, which shows it
    int64_t texture = 0, video = 0;
};

// Faces without a picture share one more material, which has no pictures.
struct FbxExportMaterial {
    int64_t material = 0;
    std::vector<FbxExportPicture> pictures; // its colours, then its relief
};

struct FbxExportClip : ModelClip {
    int64_t stack = 0, layer = 0;
};

struct FbxExportTables {
    std::vector<FbxExportMesh> meshes;
    std::vector<FbxExportMaterial> materials;
    std::map<int, int> textureExportIndex; // of each material id of a face, the place in materials
    std::vector<FbxExportClip> clips;
    std::vector<FbxCurveNodeIds> curveNodes;
    int64_t fbxNextId = 77'308'528; // 0 is the scene's
};

// The mesh whose bones stand for its limbs.
inline const FbxExportMesh& LimbsOf(const FbxExportTables& tables, const FbxExportMesh& mesh) {
    return mesh.limbsOf < 0 ? mesh : tables.meshes[mesh.limbsOf];
}

inline int64_t DrawFbxId(FbxExportTables& tables) {
    return tables.fbxNextId++;
}

inline int64_t FbxTicks(float seconds) {
    return static_cast<int64_t>(std::llround(double{seconds} * fbxTicksPerSecond));
}
// A clip of one pose lasts a second.
inline int64_t FbxStopTime(const ModelClip& clip) {
    const float seconds = SecondsOf(clip);
    return seconds > 0 ? FbxTicks(seconds) : fbxTicksPerSecond;
}

// As binary files spell the name of an object: see AddFbxString.
inline std::string FbxObjectName(std::string_view name, std::string_view objectClass) {
    return std::string(name) + "\xff\x01" + std::string(objectClass);
}
