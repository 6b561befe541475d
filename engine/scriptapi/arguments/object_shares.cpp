#include "engine/scriptapi/arguments/object_shares.h"

#include "engine/scene/object_tables.h"

Object3D* CurrentObjectOf(const ScriptCall& call) {
    const std::optional<ObjectRef> object = CurrentObjectRef(call);
    return object ? &MeshOf(CurrentScene(call), *object) : nullptr;
}

std::optional<ObjectRef> CurrentObjectRef(const ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    auto& [id, lastPlace] = SceneRunShare<CurrentObject>(scene);
    if (ObjectExists(scene, lastPlace) && StateOf(scene, lastPlace).id == id) {
        return lastPlace;
    }
    const std::optional<ObjectRef> object = FindObjectById(scene, id);
    lastPlace = object.value_or(lastPlace);
    return object;
}

Object3D* FindShownAddedMesh(const ScriptCall& call, int argument) {
    SceneRecord& scene = CurrentScene(call);
    if (!CheckAddedObject(call, argument, scene)) {
        return nullptr;
    }
    const int source = SourceOfInstance(scene, call.Int(argument));
    return &MeshOf(scene, {true, source >= 0 ? source : call.Int(argument)});
}
