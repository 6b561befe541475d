// What throws shadows, and the baked light of the world.

#include "engine/game/object_pack_jobs.h"
#include "engine/scene/baking/precalculation.h"
#include "engine/scriptapi/arguments/object_shares.h"
#include "engine/scriptapi/lights/setting_handlers.h"

namespace {

template <ObjectFinder Find>
int32_t SetThrowsShadow(ScriptCall& call) {
    if (Object3D* object = Find(call, 0)) {
        object->shadowed = call.Int(1) != 0;
    }
    return 0;
}

int32_t SetCloneThrowsShadow(ScriptCall& call) {
    constexpr int usedBits = 255;
    Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    clone->castShadow = (call.Int(1) & usedBits) == 1;
    return 0;
}

int32_t SetCloneIsOnlyShadow(ScriptCall& call) {
    Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    clone->onlyShadow = call.Int(1) == 1;
    return 0;
}

template <auto Find>
int32_t SetIsOnlyShadow(ScriptCall& call) {
    if (auto* object = Find(call, 0)) {
        object->onlyShadows = call.Int(1) == 1;
    }
    return 0;
}

int32_t SetTagOfSelected(ScriptCall& call) {
    constexpr int throwsNone = 8; // of status2
    Object3D* object = CurrentObjectOf(call);
    if (object != nullptr && call.Int(0) == 1) {
        object->status2 |= throwsNone;
    } else if (object != nullptr && call.Int(0) == 0) {
        object->status2 &= ~throwsNone;
    }
    return 0;
}

// ---- Baked light

// A run share of each scene. The scene itself only knows whether there is any.
struct BakedLightSwitch {
    std::optional<int> value;
};

int32_t SwitchBakedLight(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    std::optional<int>& value = SceneRunShare<BakedLightSwitch>(scene).value;
    const int before = value.value_or(scene.superRender);
    const int wanted = call.Int(0);
    if (wanted == before) {
        return -1;
    }
    scene.shadersMethod.fill(scene.shadersMethod[0]);
    scene.superRender = wanted != 0;
    if (before == 0) {
        AwakeAllObjects(scene);
        if (std::optional<BakedWorld> baked = BakeWorld(scene)) {
            ShowBakedWorld(scene, *baked);
        }
    }
    value = wanted;
    return 1;
}

constexpr ScriptHandler handlers[] = {
    {"setAddedShadow", SetThrowsShadow<FindAddedObject>},
    {"setWorldShadowed", SetThrowsShadow<FindWorldObject>},
    {"setCloneShadow", SetCloneThrowsShadow},
    {"setCloneOnlyShadow", SetCloneIsOnlyShadow},
    {"toggleAddedOnlyShadows", SetIsOnlyShadow<FindAddedState>},
    {"toggleWorldOnlyShadows", SetIsOnlyShadow<FindWorldState>},
    {"setTagShadow", SetTagOfSelected},
    {"toggleDrawClonesInShadows", SetUnlessZero<&SceneRecord::clonesInShadows>},
    {"toggleDrawClonesInShadowsFourty", SetUnlessZero<&SceneRecord::clonesInFourMapShadows>},
    {"isDrawingCloneShadows", Get<&SceneRecord::drawingCloneShadows>},
    {"mapDrawingCloneShadows", SetInt<&SceneRecord::cloneShadowMappedAdded>},
    {"setSelfShadowedClones", SetInt<&SceneRecord::selfShadowedClones>},
    {"ToggleSuperRendu", SwitchBakedLight, Gate::Device},
};

} // namespace

void BindLightsShadowCasterFunctions(Session& session) {
    BindHandlers(session, handlers);
}
