#include "engine/game/secondary_scenes.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "engine/game/game_camera.h"
#include "engine/game/project_scripts.h"
#include "engine/game/run_shares.h"
#include "engine/game/script_callbacks.h"
#include "engine/game/shared_objects.h"
#include "engine/game/thread_shares.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_host.h"

namespace {

// A run share.
struct RetiredScenes {
    std::vector<std::shared_ptr<ScriptProgram>> programs;
    std::vector<std::shared_ptr<SceneRecord>> scenes;
};

// A run share of each secondary scene.
struct ChosenTextures {
    // Gone: the main scene. No value: its script hasn't chosen any.
    std::optional<std::weak_ptr<SceneRecord>> scene;
};

std::unique_ptr<SecondaryScene>& SlotOf(Scenes& scenes, int slot) {
    if (slot >= std::ssize(scenes.secondaryScenes)) {
        scenes.secondaryScenes.resize(slot + 1);
    }
    return scenes.secondaryScenes[slot];
}

// A module has taken the first free slot, of which its script knows nothing.
void MoveModuleAside(Scenes& scenes) {
    SecondaryScene& module = *scenes.currentModuleScene;
    for (int slot = maximumSecondaryScenes - 1; slot >= 0; slot--) {
        if (SlotOf(scenes, slot) == nullptr) {
            SlotOf(scenes, slot) = std::move(SlotOf(scenes, module.slot));
            module.slot = slot;
            return;
        }
    }
}

template <class T>
bool IsInASlot(const Scenes& scenes, std::shared_ptr<T> SecondaryScene::*field, const T* wanted) {
    return std::ranges::any_of(scenes.secondaryScenes, [&](const auto& secondary) {
        return secondary != nullptr && ((*secondary).*field).get() == wanted;
    });
}

// A scene that a tab lends may show that tab's own, too, which stay.
void UnregisterAllOf(const Scenes& scenes, SceneRecord& scene) {
    std::erase_if(scene.registeredSecondaryScenes, [&](const SecondaryScene* registered) {
        return std::ranges::any_of(scenes.secondaryScenes,
                                   [&](const auto& own) { return own.get() == registered; });
    });
}

void HandOnToDuplicates(Scenes& scenes, int slot) {
    int heir = -1;
    for (const auto& other : scenes.secondaryScenes) {
        if (other != nullptr && other->sourceSlot == slot) {
            other->sourceSlot = heir;
            heir = heir < 0 ? other->slot : heir;
        }
    }
}

void StopWorkingOn(Scenes& scenes, const SceneRecord* scene) {
    for (SceneRecord** current : {&scenes.currentScene, &scenes.textureScene}) {
        if (*current == scene) {
            *current = scenes.mainScene.get();
        }
    }
}

// Of all duplicates that share the record, the one that runs innermost; null: none runs.
SecondaryScene* RunningDuplicate(Session& session, const SceneRecord* scene) {
    const std::vector<int>& slots = ThreadShare<SecondarySceneStack>(session).slots;
    for (auto slot = slots.rbegin(); slot != slots.rend(); ++slot) {
        SecondaryScene* running = FindSecondaryScene(*session.scenes, *slot);
        if (running != nullptr && running->scene.get() == scene) {
            return running;
        }
    }
    return nullptr;
}

void UseTables(RenderDevice& device, const std::shared_ptr<TextureManager>& textures,
               const std::shared_ptr<TextureManager>& lightmaps) {
    if (textures != nullptr && textures != device.textures) {
        Flush2DBatch(device);
        SetTextureTable(device, textures);
    }
    if (lightmaps != nullptr && lightmaps != device.lightmaps) {
        SetLightmapTable(device, lightmaps);
    }
}

// In a headset, a scene that draws itself is seen by the eye that sees the main one.
void SeeWithHeadOfMainScene(Session& session, SceneRecord& scene) {
    SceneRecord& main = *session.scenes->mainScene;
    if (&scene == &main || !session.host->device->eyeFrustum) {
        return;
    }
    const bool hasOwnCamera =
        RunShare<CameraRules>(session).cameraTrackMode == CameraTrackMode::Stored;
    const CameraView camera = GameCameraOf(hasOwnCamera ? scene : main);
    scene.baseMatrix = main.baseMatrix;
    ShowGameCamera(scene, camera);
}

void MakeCurrent(Session& session, SceneRecord& scene) {
    session.scenes->currentScene = &scene;
    NamedInt(session.script->names, "NBWO") = WorldObjectCount(scene);
    NamedInt(session.script->names, "NBWOADDED") = AddedObjectCount(scene);
}

} // namespace

// ---- Slots

SecondaryScene& InitSecondaryScene(Session& session, int slot) {
    Scenes& scenes = *session.scenes;
    if (scenes.currentModuleScene != nullptr && scenes.currentModuleScene->slot == slot) {
        MoveModuleAside(scenes);
    }
    FreeSecondaryScene(session, slot);
    RemoveSecondaryScene(scenes, slot); // a module for which there was no other room
    SecondaryScene& secondary = *(SlotOf(scenes, slot) = std::make_unique<SecondaryScene>());
    secondary.slot = slot;
    return secondary;
}

SecondaryScene* FindLoadedScene(Session& session, int slot) {
    SecondaryScene* secondary = FindSecondaryScene(*session.scenes, slot);
    return secondary != session.scenes->currentModuleScene ? secondary : nullptr;
}

void FreeSecondaryScene(Session& session, int slot) {
    StopFollowingScene(session, slot);
    SecondaryScene* secondary = FindLoadedScene(session, slot);
    if (secondary == nullptr) {
        return;
    }
    Scenes& scenes = *session.scenes;
    RetireSecondaryProgram(session, *secondary);
    HandOnToDuplicates(scenes, slot);
    for (const auto& retired : RunShare<RetiredScenes>(session).scenes) {
        std::erase(retired->registeredSecondaryScenes, secondary);
    }
    std::shared_ptr<SceneRecord> scene = secondary->scene;
    RemoveSecondaryScene(scenes, slot);
    if (scene == nullptr) {
        return;
    }
    scene->placedFor = nullptr;
    if (!IsInASlot(scenes, &SecondaryScene::scene, scene.get())) {
        UnregisterAllOf(scenes, *scene);
        RunShare<RetiredScenes>(session).scenes.push_back(std::move(scene));
    }
}

void FreeAllSecondaryScenes(Session& session) {
    Scenes& scenes = *session.scenes;
    for (int slot = 0; slot < std::ssize(scenes.secondaryScenes); slot++) {
        if (SecondaryScene* secondary = FindLoadedScene(session, slot)) {
            FreeSecondarySceneScript(session, *secondary);
            if (secondary->scene != nullptr) { // the tab that lent it keeps it
                UnregisterAllOf(scenes, *secondary->scene);
                secondary->scene->placedFor = nullptr;
            }
            RemoveSecondaryScene(scenes, slot);
        }
    }
}

void RetireSecondaryProgram(Session& session, SecondaryScene& secondary) {
    std::shared_ptr<ScriptProgram> program = std::move(secondary.program);
    if (program != nullptr &&
        !IsInASlot(*session.scenes, &SecondaryScene::program, program.get())) {
        ForgetScriptFunctions(session, program.get());
        RunShare<RetiredScenes>(session).programs.push_back(std::move(program));
    }
}

void ReleaseRetiredScenes(Session& session, const ScriptContext* caller) {
    const bool isInCallback = caller != nullptr && (caller->isParallel || caller->runDepth > 1 ||
                                                    !caller->frames[1].function->isEntry);
    const auto isVisiting = [&] {
        return !ThreadShare<SecondarySceneStack>(session).slots.empty();
    };
    if (isInCallback || isVisiting()) {
        return;
    }
    // Threads run while they are ended, and may retire more.
    RetiredScenes retired = std::exchange(RunShare<RetiredScenes>(session), {});
    for (std::shared_ptr<ScriptProgram>& program : retired.programs) {
        SecondaryScene owner = {.program = std::move(program)};
        FreeSecondarySceneScript(session, owner);
    }
    for (std::shared_ptr<SceneRecord>& scene : retired.scenes) {
        StopWorkingOn(*session.scenes, scene.get());
        if (scene.use_count() > 1) {
            RunShare<RetiredScenes>(session).scenes.push_back(std::move(scene));
        }
    }
}

void DuplicateSecondaryScene(Session& session, int slot, int sourceSlot) {
    SecondaryScene& source = *FindSecondaryScene(*session.scenes, sourceSlot);
    SecondaryScene& duplicate = InitSecondaryScene(session, slot);
    duplicate.savedView.clones = ClonesOfSecondaryScene(session, source);
    source.savedView.clones = duplicate.savedView.clones;
    for (SecondaryScene* each : {&source, &duplicate}) {
        each->savedViewValid = each->savedView.hasClones = true;
    }
    duplicate.sourceSlot = source.slot;
    duplicate.path = source.path;
    duplicate.scene = source.scene;
    duplicate.program = source.program;
    duplicate.textureTable = source.textureTable;
    duplicate.lightmapTable = source.lightmapTable;
    duplicate.sharedTextures = source.sharedTextures;
}

std::shared_ptr<SceneRecord> KeepScene(Session& session, SceneRecord* scene) {
    if (scene != session.scenes->mainScene.get()) {
        for (const auto& secondary : session.scenes->secondaryScenes) {
            if (secondary != nullptr && secondary->scene.get() == scene) {
                return secondary->scene;
            }
        }
        for (const auto& retired : RunShare<RetiredScenes>(session).scenes) {
            if (retired.get() == scene) {
                return retired;
            }
        }
    }
    return {std::shared_ptr<SceneRecord>(), scene}; // it lasts as long as the session
}

// ---- The device

SceneTablesScope::SceneTablesScope(RenderDevice& device, const SecondaryScene& secondary)
    : device(device), textures(device.textures), lightmaps(device.lightmaps) {
    UseTables(device, secondary.textureTable, secondary.lightmapTable);
}

SceneTablesScope::~SceneTablesScope() {
    UseTables(device, textures, lightmaps);
}

SceneLightsScope::SceneLightsScope(Session& session, const SceneRecord& scene) {
    if (&scene != session.scenes->mainScene.get()) {
        lamps.emplace(*session.host->device, scene);
    }
}

// ---- Scripts

SceneVisit::SceneVisit(Session& session, SecondaryScene& secondary)
    : scene(secondary.scene),
      program(secondary.program),
      session(session),
      slot(secondary.slot),
      formerScene(KeepScene(session, session.scenes->currentScene)),
      formerTextureScene(KeepScene(session, session.scenes->textureScene)),
      formerHead(scene->baseMatrix),
      tables(*session.host->device, secondary) {
    if (SecondaryScene* outer = RunningDuplicate(session, scene.get())) {
        StoreSecondarySceneView(*outer);
    }
    ApplySecondarySceneView(secondary);
    MatchSharedObjects(*scene);
    ThreadShare<SecondarySceneStack>(session).slots.push_back(slot);
    MakeCurrent(session, *scene);
    SeeWithHeadOfMainScene(session, *scene);
    if (const auto& chosen = SceneRunShare<ChosenTextures>(*scene).scene) {
        const std::shared_ptr<SceneRecord> textures = chosen->lock();
        session.scenes->textureScene =
            textures != nullptr ? textures.get() : session.scenes->mainScene.get();
    }
}

SceneVisit::~SceneVisit() {
    ThreadShare<SecondarySceneStack>(session).slots.pop_back();
    MatchSharedObjects(*scene);
    if (SecondaryScene* secondary = Secondary()) {
        StoreSecondarySceneView(*secondary);
    }
    if (SecondaryScene* outer = RunningDuplicate(session, scene.get())) {
        ApplySecondarySceneView(*outer);
    }
    if (scene->baseMatrix != formerHead) {
        const CameraView camera = GameCameraOf(*scene);
        scene->baseMatrix = formerHead;
        ShowGameCamera(*scene, camera);
    }
    MakeCurrent(session, *formerScene);
    session.scenes->textureScene = formerTextureScene.get();
}

SecondaryScene* SceneVisit::Secondary() const {
    SecondaryScene* secondary = FindSecondaryScene(*session.scenes, slot);
    return secondary != nullptr && secondary->scene == scene ? secondary : nullptr;
}

void ChooseTextureScene(Session& session, SceneRecord& scene) {
    session.scenes->textureScene = &scene;
    const std::vector<int>& slots = ThreadShare<SecondarySceneStack>(session).slots;
    const SecondaryScene* running =
        slots.empty() ? nullptr : FindSecondaryScene(*session.scenes, slots.back());
    if (running != nullptr && running->scene != nullptr) {
        SceneRunShare<ChosenTextures>(*running->scene).scene = KeepScene(session, &scene);
    }
}

int CurrentSecondarySlot(Session& session) {
    const SceneRecord* current = session.scenes->currentScene;
    if (const SecondaryScene* running = RunningDuplicate(session, current)) {
        return running->slot;
    }
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene.get() == current) {
            return secondary->slot;
        }
    }
    return -1;
}

std::vector<Clone>& ClonesOfSecondaryScene(Session& session, SecondaryScene& secondary) {
    const bool areSaved = secondary.savedViewValid && secondary.savedView.hasClones &&
                          RunningDuplicate(session, secondary.scene.get()) != &secondary;
    return areSaved ? secondary.savedView.clones : secondary.scene->clones;
}
