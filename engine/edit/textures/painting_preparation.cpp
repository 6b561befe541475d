#include "engine/edit/textures/painting_preparation.h"

#include <algorithm>

#include "engine/edit/core/fixed_messages.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/mapping/region_atlas.h"
#include "engine/scene/scene_textures.h"

namespace {

constexpr int newSide = 1024;

// Regions end where vertices aren't shared, so they are first joined. Vertex keys need them all.
std::unique_ptr<Object3D> MappedForPainting(Object3D& copy) {
    std::unique_ptr<Object3D> mesh;
    if (copy.keys.empty()) {
        mesh = MergeCloseVerticesDefault(copy);
        mesh = mesh != nullptr ? WeldAndCleanFaces(*mesh) : nullptr;
    }
    if (mesh == nullptr || mesh->faces.empty()) {
        mesh = DuplicateObject3D(copy);
    }
    for (ObjectFace& face : mesh->faces) {
        face.mark = 0;
        face.tag = 0;
    }
    MapRegionsToAtlas(*mesh);
    return mesh;
}

[[nodiscard]] bool FillNewTexture(SceneRecord& scene, int slot, bool withBump) {
    ImageBuffer white;
    if (!CreateImage(white, newSide, newSide)) {
        return false;
    }
    std::ranges::fill(white.pixels, uint8_t{255});
    if (!TextureImageSet(scene, slot, white, {})) {
        return false;
    }
    if (withBump) {
        CreateEmptyBumpMap(scene, slot, newSide, newSide);
    } else {
        CreateFlatBumpMap(scene, slot);
    }
    return true;
}

} // namespace

bool IsReadyForPainting(const SceneRecord& scene, const Object3D& mesh) {
    return std::ranges::any_of(mesh.faces, [&](const ObjectFace& face) {
        return IsTextureSlot(face.nt) && scene.textureSlots[face.nt].used &&
               !scene.textureSlots[face.nt].generated;
    });
}

Outcome PrepareObjectForPainting(Edit& edit, const PaintingPreparation& options) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> target = CurrentTarget(scene);
    if (target.empty() || MeshOf(scene, target.front()).faces.empty()) {
        return NothingToDo();
    }
    const int slot = CountTextureSlots(scene);
    if (options.newTexture && !IsTextureSlot(slot)) {
        return Refused("All textures of the project are in use.");
    }
    if (options.mapping) {
        Outcome mapped = RebuildMeshes(edit, target, MappedForPainting);
        if (!IsDone(mapped)) {
            return mapped;
        }
    }
    if (options.newTexture) {
        if (!FillNewTexture(scene, slot, options.newBump)) {
            return Refused("There is not enough memory for a new texture.");
        }
        Object3D& mesh = MeshOf(scene, target.front());
        for (ObjectFace& face : mesh.faces) {
            face.nt = static_cast<int16_t>(slot);
        }
        mesh.changed = true;
    }
    return Done();
}
