#include "engine/game/thread_shares.h"

#include <map>
#include <memory>
#include <utility>

#include "engine/game/game_device.h"
#include "engine/game/secondary_scenes.h"
#include "engine/game/thread_device.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/gate.h"
#include "engine/session/game_host.h"

namespace {

struct ChosenScenes {
    SceneRecord* current = nullptr;
    SceneRecord* texture = nullptr;
};

// What a thread has while it waits for its turn, and what the others have during it.
struct ThreadPlace {
    std::weak_ptr<SceneRecord> scene, textureScene; // gone or not set: the main scene
    std::weak_ptr<TextureManager> textures, lightmaps;
    ThreadShares shares;
    std::vector<std::function<void()>> choices; // see KeepForEachThread
    ThreadDevice device;

    ChosenScenes others, atStart;
    std::shared_ptr<TextureManager> othersTextures, othersLightmaps;
    std::optional<ThreadDeviceScope> deviceScope; // in calls that the interface thread makes
    std::vector<int> swappedSlots;                // of duplicates, see SwapView
};

// A run share.
struct ThreadPlaces {
    std::map<const ScriptContext*, ThreadPlace> ofThread;
};

// Null: it runs beside the game.
ThreadPlace* PlaceOf(Session& session, const ScriptContext& thread) {
    auto& places = RunShare<ThreadPlaces>(session).ofThread;
    const auto found = places.find(&thread);
    return found != places.end() ? &found->second : nullptr;
}

// ---- Scenes

// The innermost of the running scenes that the test finds right. Null: there is none.
template <class Test>
SecondaryScene* FindRunning(const Scenes& scenes, const std::vector<int>& slots, Test test) {
    for (auto slot = slots.rbegin(); slot != slots.rend(); ++slot) {
        SecondaryScene* secondary = FindSecondaryScene(scenes, *slot);
        if (secondary != nullptr && test(*secondary)) {
            return secondary;
        }
    }
    return nullptr;
}

// Of duplicates the one that the caller runs in.
SecondaryScene* SecondaryOf(Session& session, const ScriptProgram& program) {
    const Scenes& scenes = *session.scenes;
    const auto isOwner = [&](const SecondaryScene& secondary) {
        return secondary.program.get() == &program;
    };
    if (SecondaryScene* running =
            FindRunning(scenes, ThreadShare<SecondarySceneStack>(session).slots, isOwner)) {
        return running;
    }
    for (const auto& secondary : scenes.secondaryScenes) {
        if (secondary != nullptr && isOwner(*secondary)) {
            return secondary.get();
        }
    }
    return nullptr;
}

SceneRecord* SceneOrMain(const Session& session, const std::weak_ptr<SceneRecord>& scene) {
    const std::shared_ptr<SceneRecord> found = scene.lock();
    return found != nullptr ? found.get() : session.scenes->mainScene.get();
}

// What a duplicate keeps for itself and what the record has at the moment change places. The second
// call undoes the first.
void SwapView(SecondaryScene& secondary) {
    SceneRecord& scene = *secondary.scene;
    SecondarySceneView& saved = secondary.savedView;
    std::swap(scene.placementRotation, saved.placementRotation);
    std::swap(scene.placementTranslation, saved.placementTranslation);
    std::swap(scene.placementMatrix, saved.placementMatrix);
    if (secondary.savedViewValid && saved.hasClones) {
        scene.clones.swap(saved.clones);
    }
}

// The record gets the clones of the thread's own duplicate in the place of those of another.
void ShowOwnDuplicate(Session& session, ThreadPlace& place) {
    const Scenes& scenes = *session.scenes;
    const auto isAny = [](const SecondaryScene& secondary) { return secondary.scene != nullptr; };
    SecondaryScene* own = FindRunning(scenes, place.shares.Get<SecondarySceneStack>().slots, isAny);
    if (own == nullptr || !own->savedViewValid) {
        return;
    }
    SecondaryScene* shown =
        FindRunning(scenes, ThreadShare<SecondarySceneStack>(session).slots,
                    [&](const SecondaryScene& secondary) { return secondary.scene == own->scene; });
    if (shown == own) {
        return;
    }
    for (SecondaryScene* secondary : {shown, own}) {
        if (secondary != nullptr) {
            SwapView(*secondary);
            place.swappedSlots.push_back(secondary->slot);
        }
    }
}

void HideOwnDuplicate(Session& session, ThreadPlace& place) {
    for (; !place.swappedSlots.empty(); place.swappedSlots.pop_back()) {
        // The thread may have freed it.
        SecondaryScene* secondary = FindSecondaryScene(*session.scenes, place.swappedSlots.back());
        if (secondary != nullptr && secondary->scene != nullptr) {
            SwapView(*secondary);
        }
    }
}

// ---- The device, for calls that the interface thread makes in the place of the thread

void UseTables(RenderDevice& device, const std::shared_ptr<TextureManager>& textures,
               const std::shared_ptr<TextureManager>& lightmaps) {
    if (textures != device.textures) {
        SetTextureTable(device, textures);
    }
    if (lightmaps != device.lightmaps) {
        SetLightmapTable(device, lightmaps);
    }
}

void UseOwnTables(Session& session, ThreadPlace& place) {
    RenderDevice& device = *session.host->device;
    place.othersTextures = device.textures;
    place.othersLightmaps = device.lightmaps;
    const auto textures = place.textures.lock(), lightmaps = place.lightmaps.lock();
    if (textures != nullptr && lightmaps != nullptr) {
        UseTables(device, textures, lightmaps);
    } else {
        UseSceneTables(session, *session.scenes->currentScene);
    }
}

void UseTablesOfOthers(Session& session, ThreadPlace& place) {
    RenderDevice& device = *session.host->device;
    place.textures = device.textures;
    place.lightmaps = device.lightmaps;
    UseTables(device, std::exchange(place.othersTextures, nullptr),
              std::exchange(place.othersLightmaps, nullptr));
}

// ---- Turns

void PrepareThread(Session& session, const ScriptContext& thread, const ScriptProgram& program) {
    const ScriptContext* caller = RunningScriptContext();
    const ThreadPlace* creator = caller != nullptr ? PlaceOf(session, *caller) : nullptr;
    ThreadDevice device =
        creator != nullptr ? creator->device : DeviceAsChosen(*session.host->device);
    auto& places = RunShare<ThreadPlaces>(session).ofThread;
    places.erase(&thread); // of an earlier function
    ThreadPlace& place = places[&thread];
    place.device = std::move(device);
    for (const auto& make : SessionShare<ThreadChoices>(session).makers) {
        place.choices.push_back(make(session));
    }
    place.textureScene = KeepScene(session, session.scenes->textureScene);
    place.shares = RunShare<ThreadShares>(session);
    std::vector<int>& runningSlots = place.shares.Get<SecondarySceneStack>().slots;
    runningSlots.clear();
    if (const SecondaryScene* secondary = SecondaryOf(session, program)) {
        place.scene = secondary->scene;
        if (secondary != session.scenes->currentModuleScene) {
            runningSlots.push_back(secondary->slot);
        }
    }
}

// The second call undoes the first.
void ExchangeChoices(Session& session, ThreadPlace& place) {
    std::swap(RunShare<ThreadShares>(session), place.shares);
    for (const std::function<void()>& exchange : place.choices) {
        exchange();
    }
}

void BeginTurn(Session& session, const ScriptContext& thread, bool hasDevice) {
    ThreadPlace* place = PlaceOf(session, thread);
    if (place == nullptr) {
        return;
    }
    Scenes& scenes = *session.scenes;
    place->others = {scenes.currentScene, scenes.textureScene};
    scenes.currentScene = SceneOrMain(session, place->scene);
    scenes.textureScene = SceneOrMain(session, place->textureScene);
    place->atStart = {scenes.currentScene, scenes.textureScene};
    ShowOwnDuplicate(session, *place);
    ExchangeChoices(session, *place);
    if (hasDevice) {
        UseOwnTables(session, *place);
        place->deviceScope.emplace(session, place->device);
    }
}

void EndTurn(Session& session, const ScriptContext& thread, bool hasDevice) {
    ThreadPlace* place = PlaceOf(session, thread);
    if (place == nullptr) {
        return;
    }
    if (hasDevice) {
        place->deviceScope.reset();
        UseTablesOfOthers(session, *place);
    }
    ExchangeChoices(session, *place);
    HideOwnDuplicate(session, *place);
    Scenes& scenes = *session.scenes;
    if (scenes.currentScene != place->atStart.current) {
        place->scene = KeepScene(session, scenes.currentScene);
    }
    if (scenes.textureScene != place->atStart.texture) {
        place->textureScene = KeepScene(session, scenes.textureScene);
    }
    scenes.currentScene = place->others.current;
    scenes.textureScene = place->others.texture;
}

} // namespace

void InitThreadShares(Session& session) {
    KeepForEachThread(
        session, [](Session & its) -> auto& { return its.project.workFolder; });
    SetScriptTurns(*session.script,
                   {.prepare =
                        [&session](const ScriptContext& thread, const ScriptProgram& program) {
                            PrepareThread(session, thread, program);
                        },
                    .begin = [&session](const ScriptContext& thread,
                                        bool hasDevice) { BeginTurn(session, thread, hasDevice); },
                    .end = [&session](const ScriptContext& thread,
                                      bool hasDevice) { EndTurn(session, thread, hasDevice); }});
}
