#include "engine/edit/textures/painting_preparation.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <vector>

#include "engine/edit/core/fixed_messages.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/mapping/region_atlas.h"
#include "engine/scene/scene_textures.h"

namespace {

constexpr int newSide = 1024;

// Each region gets vertices of its own, so a smooth object would show its faces. Every vertex takes
// the normal that the most similar face had there.
void KeepShading(Object3D& mesh, const Object3D& source) {
    struct ShadedCorner {
        Vec3 place;
        int face, vertex;
    };
    const auto order = [](const Vec3& p) { return std::tuple(p.x, p.y, p.z); };
    const auto placeOrder = [order](const ShadedCorner& corner) { return order(corner.place); };
    std::vector<ShadedCorner> corners;
    for (int i = 0; i < FaceCount(source); i++) {
        for (int corner = 0; corner < 3; corner++) {
            const int vertex = Corner(source.faces[i], corner);
            const Vec3 place = Position(source.vertices[vertex]);
            if (std::isfinite(place.x + place.y + place.z)) { // else there is no order
                corners.push_back({place, i, vertex});
            }
        }
    }
    std::ranges::sort(corners, {}, placeOrder);
    for (const ObjectFace& face : mesh.faces) {
        for (int corner = 0; corner < 3; corner++) {
            ObjectVertex& vertex = mesh.vertices[Corner(face, corner)];
            const auto here =
                std::ranges::equal_range(corners, order(Position(vertex)), {}, placeOrder);
            const auto alike = std::ranges::max_element(here, {}, [&](const ShadedCorner& c) {
                return Vec3Dot(source.faces[c.face].normal, face.normal);
            });
            if (alike != here.end()) {
                vertex.normal = source.vertices[alike->vertex].normal;
            }
        }
    }
}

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
    KeepShading(*mesh, copy);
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

// A project that was opened doesn't tell that its first texture was made for the empty scene.
bool IsBlank(const SceneTextureSlot& texture) {
    constexpr int largestBlank = 128;
    ImageBuffer stored;
    const ImageBuffer* picture = &*texture.picture;
    if (texture.generated || picture->width > largestBlank) {
        return texture.generated;
    }
    if (picture->pixels.empty()) {
        picture = LoadStoredPicture(texture, 255, stored) ? &stored : picture;
    }
    return !picture->pixels.empty() &&
           std::ranges::all_of(picture->pixels, [](uint8_t part) { return part == 255; });
}

} // namespace

bool IsReadyForPainting(const SceneRecord& scene, const Object3D& mesh) {
    std::vector<int> shown;
    for (const ObjectFace& face : mesh.faces) {
        if (IsTextureSlot(face.nt) && std::ranges::find(shown, int{face.nt}) == shown.end()) {
            shown.push_back(face.nt);
        }
    }
    return std::ranges::any_of(shown, [&](int slot) {
        return scene.textureSlots[slot].used && !IsBlank(scene.textureSlots[slot]);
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
