#include "engine/edit/objects/attributes.h"

#include <algorithm>

#include "engine/edit/core/instances.h"
#include "engine/edit/objects/naming.h"
#include "engine/edit/objects/object_kinds.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/dynamic_objects.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int noShadowBit = 8, fullNormalsBit = 16; // of status2

void SetBit(int& word, int bit, bool isSet) {
    word = isSet ? word | bit : word & ~bit;
}

// What an instance has from its source.
bool HaveSameSurface(const ObjectAttributes& a, const ObjectAttributes& b) {
    return a.envMapped == b.envMapped && a.castsShadows == b.castsShadows &&
           a.fullNormals == b.fullNormals;
}

void JournalAttributes(Edit& edit, ObjectRef object, const ObjectAttributes& attributes,
                       int oldStatus) {
    constexpr std::array<const char*, 7> shapes = {"SETBOX",    nullptr,   nullptr,      nullptr,
                                                   "SETSPHERE", "SETMESH", "SETFULLMESH"};
    constexpr std::array<const char*, 3> kinds = {"SETEMPTY", "SETPLAIN", "SETEXTERIOR"};
    const auto writeWord = [&](const auto& words, int number) {
        if (number >= 0 && number < std::ssize(words) && words[number] != nullptr) {
            JournalLine(edit, words[number]);
        }
    };
    if (!object.added) {
        // It turns the faces round, which the next line doesn't.
        const bool leavesRooms = oldStatus == roomStatus && attributes.status != roomStatus;
        const bool hasWord = attributes.status >= 0 && attributes.status < std::ssize(kinds);
        writeWord(kinds, !hasWord && leavesRooms ? exteriorStatus : attributes.status);
    }
    JournalCommandInt(edit, "ATTR", attributes.status);
    if (object.added) {
        writeWord(shapes, attributes.shape);
        if (!IsInstance(edit.scene, object)) {
            JournalCommandInt(edit, "ENVMAPPING", attributes.envMapped ? 1 : 0);
        }
    } else {
        JournalCommandInt(edit, "SMOOTHING", attributes.isSmooth ? 1 : 0);
    }
}

} // namespace

Outcome SetObjectAttribute(Edit& edit, int status) {
    JournalCommandInt(edit, "ATTR", status);
    return ChangeObjects(edit, CurrentTarget(edit.scene),
                         [&](Object3D& mesh) { mesh.status = status; });
}

Outcome SetObjectEnvMapping(Edit& edit, bool isOn) {
    JournalCommandInt(edit, "ENV", isOn ? 1 : 0);
    return ChangeMeshes(edit, CurrentTarget(edit.scene),
                        [&](Object3D& mesh) { mesh.envMapped = isOn; });
}

void FillEnvironmentMaps(const SceneRecord& scene, Object3D& mesh) {
    const auto first = std::ranges::find_if(scene.textureSlots, &SceneTextureSlot::used);
    if (first == scene.textureSlots.end()) {
        return;
    }
    const auto slot = static_cast<int16_t>(first - scene.textureSlots.begin());
    for (ObjectFace& face : mesh.faces) {
        if (!IsTextureSlot(face.nt2) || !scene.textureSlots[face.nt2].used) {
            face.nt2 = slot;
        }
    }
}

ObjectAttributes AttributesOf(const SceneRecord& scene, ObjectRef object) {
    const Object3D& mesh = ObjectOf(scene, object);
    ObjectAttributes attributes = {.name = mesh.name, .status = mesh.status};
    if (!object.added) {
        attributes.isSmooth = scene.worldStates[object.index].smoothing != 0;
        return attributes;
    }
    attributes.text = mesh.objectText;
    const Object3D& shown = MeshOf(scene, object);
    attributes.envMapped = shown.envMapped;
    attributes.castsShadows = (shown.status2 & noShadowBit) == 0;
    attributes.fullNormals = (shown.status2 & fullNormalsBit) != 0;
    attributes.shape = scene.addedStates[object.index].scriptTag;
    return attributes;
}

Outcome SetObjectAttributes(Edit& edit, const ObjectAttributes& attributes) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (!object) {
        return NothingToDo();
    }
    const ObjectAttributes old = AttributesOf(scene, *object);
    if (attributes == old) {
        return Done();
    }
    if (Outcome checked = CheckOwnMeshes(scene, {*object});
        !IsDone(checked) && !HaveSameSurface(attributes, old)) {
        return checked;
    }
    Object3D& mesh = ObjectOf(scene, *object);
    if (!object->added) {
        SetWorldStatus(scene, *object, attributes.status);
        if (attributes.isSmooth != old.isSmooth) {
            scene.worldStates[object->index].smoothing = attributes.isSmooth ? 1 : 0;
        }
        if (mesh.status == dynamicStatus && old.status != dynamicStatus) {
            PrepareDynamicWorldObject(scene, object->index);
        }
    } else {
        mesh.status = attributes.status;
        mesh.changed = true;
        SetBit(mesh.status2, noShadowBit, !attributes.castsShadows);
        SetBit(mesh.status2, fullNormalsBit, attributes.fullNormals);
        scene.addedStates[object->index].scriptTag = static_cast<uint8_t>(attributes.shape);
        mesh.envMapped = attributes.envMapped;
        if (mesh.envMapped && !old.envMapped) {
            FillEnvironmentMaps(scene, mesh);
        }
        mesh.objectText = attributes.text;
        ParseAllNameTags(scene);
    }
    if (attributes.name != old.name) {
        RenameObject(scene, *object, attributes.name);
    }
    ObjectAttributes unnamed = attributes;
    unnamed.name = old.name;
    unnamed.text = old.text;
    if (unnamed != old) {
        JournalAttributes(edit, *object, attributes, old.status);
    }
    return Done();
}
