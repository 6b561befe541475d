#pragma once

// glTF 2.0: text documents with their data beside or inside them, and the binary container (.glb).
// Up is +y.

#include "engine/formats/model/model_clips.h"
#include "engine/formats/model/model_files.h"

// The scene's meshes become few objects:
//
//   "SKIN(title_0)" ...  those of each skin and those that hang on its joints, with a skeleton
//   "SCENE(title_0)"     all others when nodes move some of them; the nodes are its bones
//   "FIXED"              all others when none moves; node 666
//
// The animations follow each other in the bones' keys. One or two keep their number of keys, up to
// 256; of more, the longest gets 64 keys and the others as many as they last.
ModelResult ImportGltfScene(const ModelSource& source);

constexpr int gltfFixedNodeId = 666;

constexpr const char* gltfAnimationName = "Anim";
constexpr float secondsOfGltfKey = 0.1f;

struct GltfExport {
    std::string title;
    const Object3D& object;
    const Skeleton* skeleton = nullptr;
    std::span<const ModelTexture> textures; // whose ids the faces name
    std::span<const ModelClip> clips = {};  // their node 0 is this object
};

// The files "scene.gltf", "scene.bin" and "textures/diffuse0.png" ... in a folder named after the
// title, with a mesh for each texture. Vertex keys that a clip shows become morph targets. None:
// the object has no faces.
std::vector<ModelFile> ExportGltf(const GltfExport& model);
