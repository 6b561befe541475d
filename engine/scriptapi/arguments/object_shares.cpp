#include "engine/scriptapi/arguments/object_shares.h"

#include <bit>

#include "engine/game/secondary_scenes.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/instance_places.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/mesh_shares.h"
#include "platform/basics/hash.h"

ShapeMark MarkOfShape(const Object3D& object) {
    uint64_t hash = HashNumbers(object.vertices.size(), object.faces.size());
    const auto add = [&](auto... values) {
        hash = HashNumbers(hash, std::bit_cast<uint32_t>(values)...);
    };
    for (const ObjectVertex& vertex : object.vertices) {
        add(vertex.x, vertex.y, vertex.z, vertex.u, vertex.v);
    }
    for (const ObjectFace& face : object.faces) {
        add(face.n0, face.n1, face.n2, int{face.nt});
    }
    return {hash, object.changed.Stamp()};
}

void SelectCurrentObject(const ScriptCall& call, SceneRecord& scene, ObjectRef object) {
    const bool isInMainScene = &scene == call.session->scenes->mainScene.get();
    ThreadShare<CurrentObject>(call) = {.currentObject = StateOf(scene, object).id,
                                        .lastPlace = object,
                                        .isInMainScene = isInMainScene,
                                        .secondaryScene = KeepScene(*call.session, &scene)};
    if (!object.added) {
        const auto [shape, isFirst] = SceneRunShare<SelectedShapes>(scene).marks.emplace(
            StateOf(scene, object).id, ShapeMark());
        if (isFirst) {
            shape->second = MarkOfShape(ObjectOf(scene, object));
        }
    }
}

Object3D* CurrentObjectOf(const ScriptCall& call) {
    const std::optional<PlacedObject> current = FindCurrentObject(call);
    return current ? &ObjectOf(current->scene, current->object) : nullptr;
}

const Object3D* CurrentMeshOf(const ScriptCall& call) {
    const std::optional<PlacedObject> current = FindCurrentObject(call);
    return current ? &MeshOf(current->scene, current->object) : nullptr;
}

Object3D* CurrentMeshToChange(const ScriptCall& call) {
    if (const std::optional<PlacedObject> current = FindCurrentObject(call)) {
        KeepShownShape(current->scene, current->object);
    }
    return CurrentObjectOf(call);
}

std::optional<PlacedObject> FindCurrentObject(const ScriptCall& call) {
    CurrentObject& current = ThreadShare<CurrentObject>(call);
    // Scenes that scripts free last until no script runs.
    SceneRecord* scene = current.isInMainScene ? call.session->scenes->mainScene.get()
                                               : current.secondaryScene.lock().get();
    if (scene == nullptr || current.currentObject == 0) {
        return std::nullopt;
    }
    if (!ObjectExists(*scene, current.lastPlace) ||
        StateOf(*scene, current.lastPlace).id != current.currentObject) {
        const std::optional<ObjectRef> place = FindObjectById(*scene, current.currentObject);
        if (!place) {
            return std::nullopt;
        }
        current.lastPlace = *place;
    }
    return PlacedObject{*scene, current.lastPlace};
}

std::unique_ptr<Object3D> CopyShownMesh(SceneRecord& scene, int object) {
    auto copy = DuplicateObject3D(MeshOf(scene, {true, object}));
    const Object3D& placed = *scene.addedObjects[object];
    PutObjectWhere(*copy, placed);
    if (placed.name != "TAG") { // as all instances are named that scripts make
        copy->name = placed.name;
    }
    copy->objectText = TextWithoutSource(placed.objectText);
    ForgetOtherObjects(*copy);
    return copy;
}
