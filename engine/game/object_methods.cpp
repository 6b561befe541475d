#include "engine/game/object_methods.h"

#include "engine/game/run_shares.h"
#include "engine/game/script_callbacks.h"
#include "engine/game/thread_shares.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/clone_places.h"
#include "engine/scene/scene_record.h"

namespace {

// The method gets copies: what it writes into them moves nothing.
void RunMethod(Session& session, MethodObjectType type, const ScriptFunction* method, size_t number,
               ObjectPlace place) {
    if (method != nullptr) {
        ThreadShare<RunningMethod>(session).type = type;
        RunCallback(session, method,
                    {static_cast<int32_t>(number), {&place.position.x, 3}, {&place.rotation.x, 3}});
    }
}

// Methods add and delete objects, so each round looks at the tables anew.
template <typename States>
void RunMethodsOf(Session& session, MethodObjectType type, int methodSwitch,
                  const std::vector<std::unique_ptr<Object3D>>& objects, const States& states) {
    for (size_t i = 0; methodSwitch != 0 && i < objects.size(); i++) {
        if (states[i].visible || methodSwitch == methodsOfHiddenToo) {
            RunMethod(session, type, states[i].method, i, PlaceOf(*objects[i]));
        }
    }
}

void RunMethodsOfSources(Session& session, SceneRecord& scene, const MethodSwitches& switches) {
    for (size_t i = 0; i < scene.clones.size(); i++) {
        const Clone& clone = scene.clones[i];
        const bool isAdded = ShowsAddedObject(clone.kind);
        if (isAdded && switches.clonesOfAdded != 0 && IsAddedObject(scene, clone.source)) {
            RunMethod(session, MethodObjectType::CloneOfAdded,
                      scene.addedStates[clone.source].method, i, PlaceOf(clone));
        } else if (!isAdded && switches.clonesOfWorld != 0 && IsWorldObject(scene, clone.source)) {
            RunMethod(session, MethodObjectType::CloneOfWorld,
                      scene.worldStates[clone.source].method, i, PlaceOf(clone));
        }
    }
}

// Objects that exist by now take theirs.
template <typename States>
void TakeMethods(std::map<int, const ScriptFunction*>& ahead, States& states) {
    while (!ahead.empty() && ahead.begin()->first < std::ssize(states)) {
        states[ahead.begin()->first].method = ahead.begin()->second;
        ahead.erase(ahead.begin());
    }
}

} // namespace

void RunObjectMethods(Session& session, SceneRecord& scene) {
    MethodsAhead& ahead = SceneRunShare<MethodsAhead>(scene);
    TakeMethods(ahead.added, scene.addedStates);
    TakeMethods(ahead.world, scene.worldStates);
    const MethodSwitches switches = SceneRunShare<MethodSwitches>(scene);
    RunMethodsOf(session, MethodObjectType::Added, switches.added, scene.addedObjects,
                 scene.addedStates);
    RunMethodsOf(session, MethodObjectType::World, switches.world, scene.worldObjects,
                 scene.worldStates);
    for (size_t i = 0; switches.clones != 0 && i < scene.clones.size(); i++) {
        const Clone& clone = scene.clones[i];
        RunMethod(session, MethodObjectType::Clone, clone.method, i, PlaceOf(clone));
    }
    if (switches.clonesOfAdded != 0 || switches.clonesOfWorld != 0) {
        RunMethodsOfSources(session, scene, switches);
    }
}

void ResetRegisteredMethods(SceneRecord& scene) {
    for (WorldObjectState& state : scene.worldStates) {
        state.method = nullptr;
    }
    for (AddedObjectState& state : scene.addedStates) {
        state.method = nullptr;
    }
    for (Clone& clone : scene.clones) {
        clone.method = nullptr;
    }
    SceneRunShare<MethodSwitches>(scene) = {};
    SceneRunShare<MethodsAhead>(scene) = {};
}
