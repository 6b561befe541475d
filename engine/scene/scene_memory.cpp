#include "engine/scene/scene_memory.h"

namespace {

struct MeshSize {
    double vertices, faces, keyVertices;

    double Bytes() const { return 144 * faces + 108 * vertices + 24 * keyVertices; }
    double BufferBytes() const { return 12 * faces + 32 * vertices + 24 * keyVertices; }
    double LightmappedBufferBytes() const { return 12 * faces + 44 * vertices; }
};

MeshSize SizeOf(const Object3D& object) {
    const double vertices = VertexCount(object);
    return {vertices, static_cast<double>(FaceCount(object)), vertices * KeyCount(object)};
}

// RGBA pixels, with their smaller versions if they are asked for.
double PictureBytes(const ImageBuffer& picture, TextureMemory kind) {
    double pixels = 0;
    int width = picture.width;
    int height = picture.height;
    do {
        pixels += static_cast<double>(width) * height;
        width /= 2;
        height /= 2;
    } while (kind == TextureMemory::Device && width > 1 && height > 1);
    return 4 * pixels;
}

} // namespace

void SceneObjectMemory(const SceneObjects& scene, SceneObjectBytes& sum) {
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const MeshSize size = SizeOf(*scene.worldObjects[i]);
        sum.world += size.Bytes();
        sum.worldBuffers += scene.worldStates[i].smoothing == 0 ? size.LightmappedBufferBytes()
                                                                : size.BufferBytes();
    }
    for (const auto& object : scene.addedObjects) {
        const MeshSize size = SizeOf(*object);
        sum.added += size.Bytes();
        sum.addedBuffers += size.BufferBytes();
        if (object->lod != nullptr) {
            sum.lods += SizeOf(*object->lod).Bytes();
            sum.objectsWithLod += size.Bytes();
        }
    }
}

double SceneTextureMemory(const SceneRecord& scene, TextureMemory kind) {
    const bool hasPrelitCopies = scene.prelitTextures && !scene.vegetals.empty();
    const int reliefMaps = scene.bumpMode == 0 ? 0 : kind == TextureMemory::Device ? 1 : 2;
    double bytes = 0;
    for (int i = 0; i < textureSlotCount; i++) {
        const SceneTextureSlot& texture = scene.textureSlots[i];
        const SceneTextureSlot& bump = scene.bumpSlots[i];
        if (texture.used) { // and its glow copy
            bytes += (hasPrelitCopies ? 3 : 2) * PictureBytes(*texture.picture, kind);
        }
        if (bump.used) { // its normal map, and maps of its relief
            bytes += (1 + reliefMaps) * PictureBytes(*bump.picture, kind);
        }
    }
    return bytes;
}
