// Running secondary scenes, and which one is at work.

#include "engine/game/game_camera.h"
#include "engine/game/game_device.h"
#include "engine/game/object_pack_jobs.h"
#include "engine/game/secondary_runs.h"
#include "engine/game/shared_objects.h"
#include "engine/game/thread_shares.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/scenes/secondary_handlers.h"

namespace {

void Open(ScriptCall& call, SecondaryScene& secondary) {
    OpenSecondaryScene(call.context, secondary);
}

template <bool camera, bool animate>
int32_t Loop(ScriptCall& call, SecondaryScene& secondary) {
    return RunSecondarySceneLoop(call.context, secondary,
                                 {camera && secondary.scene->isSecondaryScene, animate});
}

void Close(ScriptCall& call, SecondaryScene& secondary) {
    CloseSecondaryScene(call.context, secondary);
}

void TakeCamera(ScriptCall& call, SecondaryScene& secondary) {
    CameraView camera = GameCameraOf(*call.session->scenes->mainScene);
    camera.view = GameCameraOf(*secondary.scene).view;
    ShowGameCamera(*secondary.scene, camera);
}

void Push(ScriptCall&, SecondaryScene& secondary) {
    StoreSecondarySceneView(secondary);
}

void Pop(ScriptCall&, SecondaryScene& secondary) {
    ApplySecondarySceneView(secondary);
}

template <PackJob job>
void RunPackJobs(ScriptCall&, SecondaryScene& secondary) {
    SceneRecord& scene = *secondary.scene;
    const int count =
        job <= PackJob::SleepAdded ? AddedObjectCount(scene) : WorldObjectCount(scene);
    for (int i = 0; i < count; i++) {
        RunObjectPackJob(scene, i, job);
    }
}

// ---- Drawn with the current scene

template <bool asMain>
void Register(ScriptCall& call, SecondaryScene& secondary) {
    secondary.scene->isSecondaryScene &= !asMain;
    RegisterSecondaryScene(CurrentScene(call), secondary);
}

template <bool asMain>
void Unregister(ScriptCall& call, SecondaryScene& secondary) {
    secondary.scene->isSecondaryScene |= asMain;
    UnregisterSecondaryScene(CurrentScene(call), secondary);
}

int32_t UnregisterAll(ScriptCall& call) {
    CurrentScene(call).registeredSecondaryScenes.clear();
    return 0;
}

// ---- Which one is at work

int32_t CountRunning(ScriptCall& call) {
    return static_cast<int32_t>(ThreadShare<SecondarySceneStack>(call).slots.size());
}

int32_t GetRunning(ScriptCall& call) {
    const int* slot = ElementAt(call, 0, ThreadShare<SecondarySceneStack>(call).slots);
    return slot != nullptr ? *slot : -1;
}

// A thread share.
struct ParentSwitch {
    bool isSaved = false;
    std::weak_ptr<SceneRecord> parentSceneSaved; // gone: the main scene
};

// Buffers belong to the device's thread.
void MatchUnlessParallel(const ScriptCall& call) {
    if (!call.context.isParallel) {
        MatchAllSharedObjects(*call.session->scenes);
    }
}

int32_t SwitchToParent(ScriptCall& call) {
    Scenes& scenes = *call.session->scenes;
    MatchUnlessParallel(call);
    ThreadShare<ParentSwitch>(call) = {true, KeepScene(*call.session, scenes.currentScene)};
    scenes.currentScene = scenes.mainScene.get();
    return 0;
}

int32_t SwitchBack(ScriptCall& call) {
    const ParentSwitch last = std::exchange(ThreadShare<ParentSwitch>(call), {});
    if (last.isSaved) {
        Scenes& scenes = *call.session->scenes;
        MatchUnlessParallel(call);
        const std::shared_ptr<SceneRecord> saved = last.parentSceneSaved.lock();
        scenes.currentScene = saved != nullptr ? saved.get() : scenes.mainScene.get();
    }
    return 0;
}

int32_t GetCurrentSlot(ScriptCall& call) {
    for (const auto& secondary : call.session->scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene.get() == &CurrentScene(call)) {
            return secondary->slot;
        }
    }
    return -1;
}

int32_t GetSceneIndex(ScriptCall& call) {
    if (&CurrentScene(call) == call.session->scenes->mainScene.get()) {
        return mainSceneNumber;
    }
    const int slot = GetCurrentSlot(call);
    return FindLoadedScene(*call.session, slot) != nullptr ? slot : moduleSceneNumber;
}

int32_t UseCurrentTextures(ScriptCall& call) {
    if (call.Int(0) != 1) {
        UseSceneTables(*call.session, *call.session->scenes->mainScene);
    } else if (GetCurrentSlot(call) >= 0) {
        UseSceneTables(*call.session, CurrentScene(call));
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"secondarySceneOPEN", Releasing<OfSecondary<Open>>, Gate::Device},
    {"secondarySceneLOOP", Releasing<OfSecondary<Loop<true, true>>>, Gate::Device},
    {"secondarySceneLOOPNoCamera", Releasing<OfSecondary<Loop<false, true>>>, Gate::Device},
    {"secondarySceneLOOPNoCameraNoAnim", Releasing<OfSecondary<Loop<false, false>>>, Gate::Device},
    {"secondarySceneCLOSE", Releasing<OfSecondary<Close>>, Gate::Device},
    {"secondarySceneCamera", OfSecondary<TakeCamera>},
    {"secondaryScenePush", OfSecondary<Push>},
    {"secondaryScenePop", OfSecondary<Pop>},
    {"secondarySceneAddedAwake", OfSecondary<RunPackJobs<PackJob::AwakeAdded>>},
    {"secondarySceneAddedSleep", OfSecondary<RunPackJobs<PackJob::SleepAdded>>},
    {"secondarySceneAddedPack", OfSecondary<RunPackJobs<PackJob::PackAdded>>},
    {"secondarySceneWorldAwake", OfSecondary<RunPackJobs<PackJob::AwakeWorld>>},
    {"secondarySceneWorldSleep", OfSecondary<RunPackJobs<PackJob::SleepWorld>>},
    {"secondarySceneWorldPack", OfSecondary<RunPackJobs<PackJob::PackWorld>>},
    {"secondarySceneRegister", OfSecondary<Register<false>>},
    {"secondarySceneRegisterAsMain", OfSecondary<Register<true>>},
    {"secondarySceneUnregister", OfSecondary<Unregister<false>>},
    {"secondarySceneUnregisterAsMain", OfSecondary<Unregister<true>>},
    {"secondarySceneUnregisterAll", UnregisterAll},
    {"nbStackSecondaryScene", CountRunning},
    {"stackSecondaryScene", GetRunning},
    {"secondarySceneSwitchParent", SwitchToParent},
    {"secondarySceneSwitchBack", SwitchBack},
    {"secondarySceneActual", GetCurrentSlot},
    {"secondaryGetSceneIndex", GetSceneIndex},
    {"secondarySceneActualTextures", UseCurrentTextures, Gate::Device},
};

} // namespace

void BindScenesSecondaryRunFunctions(Session& session) {
    BindHandlers(session, handlers);
}
