#include "engine/scriptapi/script_functions.h"

#include "engine/scene/secondary_scene.h"
#include "engine/session/session.h"

void BindScriptFunctions(ScriptApi& api) {
    BindCameraFunctions(api);
    BindObjectPlaceFunctions(api);
    BindRunFunctions(api);
}

SceneRecord& ScriptScene(const ScriptCall& call) {
    return *call.session->scenes->currentScene;
}

Object3D* FindWorldObject(const ScriptCall& call, int argument) {
    const SceneRecord& scene = ScriptScene(call);
    const int object = call.Int(argument);
    if (!IsWorldObject(scene, object)) {
        call.Fail("Number of -World Objects- is overpassed.");
        return nullptr;
    }
    return scene.worldObjects[object].get();
}

Object3D* FindAddedObject(const ScriptCall& call, int argument) {
    const SceneRecord& scene = ScriptScene(call);
    const int object = call.Int(argument);
    if (!IsAddedObject(scene, object)) {
        call.Fail("Number of -Additionnals- is overpassed.");
        return nullptr;
    }
    return scene.addedObjects[object].get();
}
