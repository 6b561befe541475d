#include "editor/panels/scene_memory.h"

#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr double keyVertexBytes = 24;

double KeyBytes(const Object3D& mesh) {
    return keyVertexBytes * KeyCount(mesh) * VertexCount(mesh);
}

double SystemBytes(const Object3D& mesh) {
    constexpr double faceBytes = 144, vertexBytes = 108;
    return faceBytes * FaceCount(mesh) + vertexBytes * VertexCount(mesh) + KeyBytes(mesh);
}

// Sharp world objects carry the coordinates of baked light, and have no keys there.
double VideoBytes(const Object3D& mesh, bool isSharpWorldObject) {
    constexpr double faceBytes = 12, plainVertexBytes = 32, litVertexBytes = 44;
    return faceBytes * FaceCount(mesh) +
           (isSharpWorldObject ? litVertexBytes * VertexCount(mesh)
                               : plainVertexBytes * VertexCount(mesh) + KeyBytes(mesh));
}

} // namespace

MeshMemory EstimateSceneMeshMemory(const SceneRecord& scene) {
    MeshMemory memory;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const Object3D& mesh = *scene.worldObjects[i];
        memory.world += SystemBytes(mesh);
        memory.video += VideoBytes(mesh, scene.worldStates[i].smoothing == 0);
    }
    for (const std::unique_ptr<Object3D>& mesh : scene.addedObjects) {
        memory.added += SystemBytes(*mesh);
        memory.video += VideoBytes(*mesh, false);
        memory.lods += mesh->lod != nullptr ? SystemBytes(*mesh->lod) : 0;
    }
    return memory;
}

TextureMemory EstimateSceneTextureMemory(const SceneRecord& scene) {
    constexpr double pixelBytes = 4 * 4.0 / 3; // with the smaller levels
    TextureMemory memory;
    for (const std::vector<SceneTextureSlot>* slots : {&scene.textureSlots, &scene.bumpSlots}) {
        for (const SceneTextureSlot& slot : *slots) {
            if (slot.used) {
                memory.system += static_cast<double>(slot.picture.Held()->pixels.size() +
                                                     slot.encodedData.size() + slot.jp2Data.size());
                memory.video += pixelBytes * ShownPicture(slot).width * ShownPicture(slot).height;
            }
        }
    }
    return memory;
}
