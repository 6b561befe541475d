#include "editor/viewport/object_label.h"

#include <algorithm>
#include <bitset>

#include "engine/render/render_device.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/scene_record.h"

namespace {

using Words = std::vector<std::string>; // a line for each one that isn't empty

std::string WordOf(int number, std::initializer_list<const char*> words) {
    return number >= 0 && number < std::ssize(words) ? words.begin()[number] : "";
}

std::string SizeText(const Object3D& mesh) {
    return "VERTS:" + std::to_string(VertexCount(mesh)) +
           " FACES:" + std::to_string(FaceCount(mesh)) +
           (mesh.keys.empty() ? "" : " KEYS:" + std::to_string(KeyCount(mesh)));
}

std::string TextureText(const Object3D& mesh, const Picked& hover) {
    return "nT:" + std::to_string(hover.pickedTexture) +
           (hover.pickedTexture2 >= 0 ? "/" + std::to_string(hover.pickedTexture2) : "") + " of " +
           std::to_string(CountObjectTextures(mesh));
}

std::string GroupWord(const Object3D& mesh) {
    return WordOf(mesh.sceneId, {"FIRST SCENE", "SECOND SCENE", "THIRD SCENE", "FOURTH SCENE"});
}

Words WorldWords(const SceneRecord& scene, int index, const std::string& textures,
                 const std::string& problem) {
    const Object3D& mesh = *scene.worldObjects[index];
    return {"WORLD",
            SizeText(mesh),
            IsMetaball(mesh)
                ? WordOf(mesh.status - addingBallStatus, {"ADD METABALL", "SUB METABALL"})
                : WordOf(mesh.status, {"EMPTY", "PLAIN", "EXTERIOR"}),
            scene.worldStates[index].smoothing != 0 ? "DYNAMIC LIGHTING" : "LIGHTMAPS",
            textures,
            GroupWord(mesh),
            problem};
}

Words AddedWords(const SceneRecord& scene, int index, const std::string& textures,
                 const std::string& problem) {
    constexpr int noShadowBit = 8;
    const Object3D& mesh = *scene.addedObjects[index];
    const Object3D& source = MeshOf(scene, {true, index});
    return {"ADDED",
            SizeText(source),
            IsGlass(mesh) ? "GLASS"
            : mesh.envMapped
                ? "ENV MAPPING"
                : WordOf(mesh.status2 & 3, {"INTERIOR SHADING", "SPECIFIC", "NORMAL SHADING"}),
            mesh.objectText.empty() ? "" : '"' + mesh.objectText + '"',
            WordOf(mesh.status & 3, {"DYNAMIC", "UNBREAKABLE", "FIXED"}),
            mesh.status2 & noShadowBit ? "DO NOT CAST SHADOWS" : "CAST SHADOWS",
            textures,
            GroupWord(mesh),
            TakesDaylight(mesh) ? "OVERCLASS EXTERIOR" : "OVERCLASS INTERIOR",
            problem,
            mesh.collisionSource >= 0     ? "NAV MESHED"
            : source.collisionSource >= 0 ? "IMP NAV MESHED"
                                          : "NO NAV",
            mesh.lod != nullptr     ? "WITH L.O.D."
            : source.lod != nullptr ? "IMP WITH L.O.D."
                                    : "NORMAL"};
}

} // namespace

int CountObjectTextures(const Object3D& object) {
    std::bitset<textureSlotCount> used;
    for (const ObjectFace& face : object.faces) {
        if (IsTextureSlot(face.nt)) {
            used[face.nt] = true;
        }
    }
    return static_cast<int>(used.count());
}

bool HasTextureProblem(const RenderDevice& device, const Object3D& object) {
    return std::ranges::any_of(object.faces, [&device](const ObjectFace& face) {
        return GetTextureSlot(*device.textures, face.nt) == nullptr;
    });
}

std::string ObjectLabelText(const SceneRecord& scene, const RenderDevice& device, ObjectRef object,
                            const Picked& hover) {
    const Object3D& mesh = MeshOf(scene, object);
    const Words words = (object.added ? AddedWords : WorldWords)(
        scene, object.index, TextureText(mesh, hover),
        HasTextureProblem(device, mesh) ? "TEXTURE PROBLEM" : "");
    std::string text =
        "(" + std::to_string(object.index) + ") \"" + ObjectOf(scene, object).name + "\" ";
    for (const std::string& word : words) {
        text += word.empty() ? "" : "\n" + word;
    }
    return text;
}
