#pragma once

// glTF 2.0: text documents with their data beside or inside them, and the binary container (.glb).
// Up is +y.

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

struct GltfExport {
    std::string title;
    const Object3D& object;
    const Skeleton* skeleton = nullptr;
    int lastKey = 0; // above 0: the keys up to this one are an animation, ten to the second
    std::span<const ModelTexture> textures; // whose ids the faces name
};

// The files "scene.gltf", "scene.bin" and "textures/diffuse0.png" ... in a folder named after the
// title, with a mesh for each texture. None: the object has no faces.
std::vector<ModelFile> ExportGltf(const GltfExport& model);
