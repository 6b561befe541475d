#pragma once

// What the sections of one written FBX file share.

#include <array>
#include <map>
#include <string>
#include <vector>

#include "engine/formats/fbx/fbx_curves.h"
#include "engine/formats/fbx/fbx_write_nodes.h"
#include "engine/formats/model/model_scene.h"

constexpr std::string_view fbxTakeName = "Brackfen Take";
constexpr int64_t fbxKeyStep = fbxTicksPerSecond / 4;
constexpr std::array<std::string_view, 3> fbxAxisProperties = {"d|X", "d|Y", "d|Z"};

// Translation, rotation, and scaling where a key has any.
struct FbxCurveNodeIds {
    int64_t node = 0;
    std::array<int64_t, 3> curves = {};
    std::string_view property;
};

struct FbxExportBone {
    int id = 0;       // in its skeleton
    int parent = -1;  // likewise
    std::string name; // no other bone of the file has it: programs find bones by their names
    int64_t attribute = 0, model = 0;
    int64_t cluster = 0; // 0: it moves no vertex
    std::vector<FbxCurveNodeIds> curveNodes;
};

struct FbxExportMesh {
    const ModelNode* node = nullptr;
    const Object3D* shown = nullptr; // see ShownMesh
    Mat4 toFile;                     // from the object's space to the file's world
    int64_t geometry = 0, model = 0, skin = 0;
    std::vector<FbxExportBone> bones; // those of its skeleton's tree, in the order of their ids
};

// Faces without a picture share one more material, whose file name is empty.
struct FbxExportMaterial {
    std::string fileName;
    std::vector<uint8_t> content;
    int64_t material = 0, texture = 0, video = 0;
};

struct FbxExportTables {
    std::vector<FbxExportMesh> meshes;
    std::vector<FbxExportMaterial> materials;
    std::map<int, int> textureExportIndex; // of each material id of a face, the place in materials
    bool hasSkeleton = false;
    int lastKey = 0;
    int64_t stack = 0, layer = 0;
    int64_t fbxNextId = 77'308'528; // 0 is the scene's
};

inline int64_t DrawFbxId(FbxExportTables& tables) {
    return tables.fbxNextId++;
}

inline int64_t FbxStopTime(const FbxExportTables& tables) {
    return tables.lastKey > 0 ? tables.lastKey * fbxKeyStep : fbxTicksPerSecond;
}

// As binary files spell the name of an object: see AddFbxString.
inline std::string FbxObjectName(std::string_view name, std::string_view objectClass) {
    return std::string(name) + "\xff\x01" + std::string(objectClass);
}
