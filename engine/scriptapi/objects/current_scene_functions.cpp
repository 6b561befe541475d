// Which scene the functions on objects work on, and how many it has.

#include "engine/game/game_device.h"
#include "engine/game/shared_objects.h"
#include "engine/game/thread_shares.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

namespace {

int32_t CountWorldObjects(ScriptCall& call) {
    return WorldObjectCount(CurrentScene(call));
}

int32_t CountAddedObjects(ScriptCall& call) {
    return AddedObjectCount(CurrentScene(call));
}

template <int LastHit::*index>
int32_t GetLastHit(ScriptCall& call) {
    return ThreadShare<LastHit>(call).*index;
}

int32_t SceneGet(ScriptCall& call) {
    constexpr int unknownScene = 111111;
    const Scenes& scenes = *call.session->scenes;
    const auto isCurrent = [&](const SecondaryScene* secondary) {
        return secondary != nullptr && secondary->scene.get() == scenes.currentScene;
    };
    if (isCurrent(scenes.currentModuleScene)) {
        return moduleSceneNumber;
    }
    if (scenes.currentScene == scenes.mainScene.get()) {
        return mainSceneNumber;
    }
    for (const auto& secondary : scenes.secondaryScenes) {
        if (isCurrent(secondary.get())) {
            return secondary->slot;
        }
    }
    return unknownScene;
}

int32_t SceneSet(ScriptCall& call) {
    if (SceneRecord* scene = FindScene(call, 0)) {
        if (!call.context.isParallel) { // buffers belong to the device's thread
            MatchAllSharedObjects(*call.session->scenes);
        }
        call.session->scenes->currentScene = scene;
    }
    return 0;
}

int32_t SceneSetContainers(ScriptCall& call) {
    if (const SceneRecord* scene = FindScene(call, 0)) {
        UseSceneTables(*call.session, *scene);
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"nbWO", CountWorldObjects},
    {"nbWOADD", CountAddedObjects},
    {"worldI", GetLastHit<&LastHit::lastHitWorldIndex>},
    {"addedI", GetLastHit<&LastHit::lastHitAddedIndex>},
    {"sceneGet", SceneGet},
    {"sceneSet", SceneSet},
    {"sceneSetContainers", SceneSetContainers, Gate::Device},
};

} // namespace

void BindObjectsCurrentSceneFunctions(Session& session) {
    BindHandlers(session, handlers);
}
