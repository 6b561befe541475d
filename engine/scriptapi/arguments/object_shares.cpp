#include "engine/scriptapi/arguments/object_shares.h"

#include "engine/scene/object_tables.h"

Object3D* CurrentObjectOf(const ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const auto object = FindObjectById(scene, SceneRunShare<CurrentObject>(scene).currentObject);
    return object ? &MeshOf(scene, *object) : nullptr;
}
