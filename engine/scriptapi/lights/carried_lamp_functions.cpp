// The two lamps that each added object can carry.

#include "engine/mesh/transforms.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/view_culling.h"
#include "engine/scriptapi/lights/setting_handlers.h"

namespace {

constexpr int first = 0, second = 1;

template <int lamp>
int32_t SetLamp(ScriptCall& call) {
    if (AddedObjectState* object = FindAddedState(call, 0)) {
        AttachedLight& light = object->attachedLights[lamp];
        const Vec3 color = call.Vector(2);
        light.position = call.Vector(1);
        light.color = {color.x, color.y, color.z, light.color.w};
        light.attenuation = call.Float(3);
    }
    return 0;
}

template <int lamp>
int32_t GetPosition(ScriptCall& call) {
    if (const AddedObjectState* object = FindAddedState(call, 0)) {
        call.SetVector(1, object->attachedLights[lamp].position);
    }
    return 0;
}

template <int lamp>
int32_t GetColor(ScriptCall& call) {
    if (const AddedObjectState* object = FindAddedState(call, 0)) {
        const Vec4& color = object->attachedLights[lamp].color;
        call.SetVector(1, {color.x, color.y, color.z});
    }
    return 0;
}

template <int lamp>
float GetAttenuation(ScriptCall& call) {
    const AddedObjectState* object = FindAddedState(call, 0);
    return object != nullptr ? object->attachedLights[lamp].attenuation : 0;
}

template <int lamp>
int32_t GetWorldPosition(ScriptCall& call) {
    if (const AddedObjectState* object = FindAddedState(call, 0)) {
        const Object3D& mesh = *AddedObjectAt(call, 0);
        call.SetVector(1,
                       Transformed(object->attachedLights[lamp].position, StandingPlacement(mesh)));
    }
    return 0;
}

int32_t HasFirstLamp(ScriptCall& call) {
    const AddedObjectState* object = FindAddedState(call, 0);
    const float attenuation = object != nullptr ? object->attachedLights[first].attenuation : 0;
    return !(attenuation >= -2 && attenuation <= 0);
}

int32_t HasSecondLamp(ScriptCall& call) {
    const AddedObjectState* object = FindAddedState(call, 0);
    return object != nullptr && object->attachedLights[second].attenuation > 0;
}

int32_t SwitchLampsInReflections(ScriptCall& call) {
    CurrentScene(call).reflectionSetup[2] = call.Int(0) != 0;
    return 0;
}

int32_t HideUnlitObjects(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const int count = AddedObjectCount(scene);
    std::vector<Mat4> places; // of hidden objects the drawing keeps none
    for (int i = 0; i < count; i++) {
        places.push_back(AddedObjectMatrix(scene, i));
        scene.addedStates[i].visible = false;
    }
    for (int i = 0; i < count; i++) {
        const AttachedLight& lamp = scene.addedStates[i].attachedLights[first];
        const Vec3 place = Transformed(lamp.position, places[i]);
        if (!(lamp.attenuation > 0) || !TestSphereOcclusion(scene, place, lamp.range) ||
            Vec3Length(place - scene.camera) >= scene.zfarShadows) {
            continue;
        }
        for (int lit = 0; lit < count; lit++) {
            if (Vec3Length(TranslationOf(places[lit]) - place) <
                scene.addedObjects[lit]->radius + lamp.range) {
                scene.addedStates[lit].visible = true;
            }
        }
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setDynamicLight", SetLamp<first>},
    {"setSecondDynamicLight", SetLamp<second>},
    {"getDynamicLightPosition", GetPosition<first>},
    {"getSecondDynamicLightPosition", GetPosition<second>},
    {"getDynamicLightColor", GetColor<first>},
    {"getSecondDynamicLightColor", GetColor<second>},
    {"getDynamicLightAttenuation", GetAttenuation<first>},
    {"getSecondDynamicLightAttenuation", GetAttenuation<second>},
    {"getDynamicLightWorldPosition", GetWorldPosition<first>},
    {"getSecondDynamicLightWorldPosition", GetWorldPosition<second>},
    {"isDynamicLight", HasFirstLamp},
    {"isSecondDynamicLight", HasSecondLamp},
    {"setNiterRecursDynamicLight", SetInt<&SceneRecord::dynamicLightIterations>},
    {"setupDrawReflectionsDynamicLights", SwitchLampsInReflections},
    {"disableUnlightedAddedVisible", HideUnlitObjects, Gate::Device},
};

} // namespace

void BindLightsCarriedLampFunctions(Session& session) {
    BindHandlers(session, handlers);
}
