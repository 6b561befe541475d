#include "editor/dialogs/object_info.h"

#include <set>

#include "engine/animation/keyframe_track.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"

namespace {

std::string BytesText(int64_t count) {
    constexpr double kibi = 1024, mebi = kibi * kibi, gibi = mebi * kibi;
    const auto bytes = static_cast<double>(count);
    return bytes > gibi   ? FormatFixed(bytes / gibi, 3) + "Go"
           : bytes > mebi ? FormatFixed(bytes / mebi, 3) + "Mo"
           : bytes > kibi ? FormatFixed(bytes / kibi, 3) + "Ko"
                          : Joined(count, "o");
}

std::string BufferMemoryText(const Object3D& mesh) {
    constexpr int64_t vertexBytes = 32, faceBytes = 12;
    return BytesText(vertexBytes * VertexCount(mesh) + faceBytes * FaceCount(mesh));
}

// Of the pictures that its faces use, with their smaller levels.
std::string PictureMemoryText(const Object3D& mesh, const std::vector<SceneTextureSlot>& slots) {
    std::set<int> used;
    for (const ObjectFace& face : mesh.faces) {
        if (IsTextureSlot(face.nt)) {
            used.insert(face.nt);
        }
    }
    int64_t bytes = 0;
    for (const int slot : used) {
        const PictureShape picture = *slots[slot].picture;
        for (int64_t w = picture.width, h = picture.height; w > 1 && h > 1; w /= 2, h /= 2) {
            bytes += w * h * 4;
        }
    }
    return BytesText(bytes);
}

std::string MemoryLine(const SceneRecord& scene, const Object3D& mesh) {
    return Joined("MEM:", BufferMemoryText(mesh),
                  " TEX:", PictureMemoryText(mesh, scene.textureSlots),
                  " BUMP:", PictureMemoryText(mesh, scene.bumpSlots), "\n");
}

std::string LightText(int light) {
    return light == daylightNumber ? "DAYLIGHT" : light < 0 ? "NO" : Joined("LIGHT", light);
}

std::string GroupText(const Object3D& mesh) {
    constexpr std::array groups = {"FIRST SCENE", "SECOND SCENE", "THIRD SCENE", "FOURTH SCENE"};
    return mesh.sceneId >= 0 && mesh.sceneId < std::ssize(groups) ? groups[mesh.sceneId] : "";
}

std::string PlacementLines(const Object3D& object, const Object3D& mesh, const char* lineEnd) {
    const auto line = [&](const char* prefix, const Vec3& v) {
        return Joined(prefix, "X:", FormatFixed(v.x, 3), " , ", prefix, "Y:", FormatFixed(v.y, 3),
                      " , ", prefix, "Z:", FormatFixed(v.z, 3), lineEnd);
    };
    const ObjectBounds bounds = mesh.vertices.empty() ? ObjectBounds() : VertexBounds(mesh);
    const ObjectPlace place = PlaceOf(object);
    return line("", place.position) + line("R", place.rotation) +
           line("D", bounds.max - bounds.min);
}

std::string AddedLines(const SceneRecord& scene, const Object3D& object, const Object3D& mesh) {
    constexpr std::array classes = {"EMPTY", "PLAIN", "EXTERIOR", ""};
    constexpr int classBits = 3, noShadowBit = 8;
    const std::string room = object.worldIndex < 0 ? "VOID"
                             : IsWorldObject(scene, object.worldIndex)
                                 ? scene.worldObjects[object.worldIndex]->name
                                 : "NO REFERENCE";
    const Object3D* lod = mesh.lod.get();
    return Joined(
        "Keys:", KeyCount(mesh), "\nNf=", FaceCount(mesh), " Nv=", VertexCount(mesh), "\n",
        MemoryLine(scene, mesh), "Tag:(", room, ") [", LightText(object.lightSlots[0]), ",",
        LightText(object.lightSlots[1]), "]\nLights:[", LightText(object.secondLightSlots[0]), ",",
        LightText(object.secondLightSlots[1]), ",", LightText(object.secondLightSlots[2]),
        "]\nR=", FormatFixed(ObjectRadius(mesh), 3), "\n", classes[object.status2 & classBits],
        (object.status2 & noShadowBit) != 0 ? "\nDONT CAST SHADOWS\n" : "\nCAST SHADOWS\n",
        GroupText(object), "\n",
        lod != nullptr ? Joined("LOD:(", VertexCount(*lod), ",", FaceCount(*lod),
                                ") VB:", BufferMemoryText(*lod))
                       : "");
}

std::string WorldLines(const SceneRecord& scene, const Object3D& mesh, const Object3D* baked) {
    return Joined("Planes:", mesh.planeCount, " Keys:", KeyCount(mesh), "\nNf=", FaceCount(mesh),
                  baked != nullptr ? Joined("/", FaceCount(*baked)) : "", " Nv=", VertexCount(mesh),
                  baked != nullptr ? Joined("/", VertexCount(*baked)) : "", "\n",
                  MemoryLine(scene, mesh), "Lights:(", mesh.worldIndex, ")[",
                  LightText(mesh.lightSlots[0]), "][", LightText(mesh.lightSlots[1]), "][",
                  LightText(mesh.lightSlots[2]), "]\nR=", FormatFixed(ObjectRadius(mesh), 3), "\n",
                  GroupText(mesh));
}

} // namespace

ObjectInfoText BuildObjectInfoText(SceneRecord& scene) {
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (!object) {
        return {};
    }
    const Object3D& own = ObjectOf(scene, *object);
    const Object3D& mesh = MeshOf(scene, *object);
    return {
        own.name,
        Joined(PlacementLines(own, mesh, object->added ? "\n" : " \n"), "Object ", object->index,
               " [", own.name, "]\n",
               object->added ? AddedLines(scene, own, mesh)
                             : WorldLines(scene, mesh,
                                          scene.worldStates[object->index].precalculated.get()))};
}
