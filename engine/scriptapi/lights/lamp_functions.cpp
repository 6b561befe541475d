// The lamps of a scene. Scripts number them as the device does, which has those of the main scene.

#include <algorithm>

#include "engine/render/render_device.h"
#include "engine/scene/clone_places.h"
#include "engine/scene/light_selection.h"
#include "engine/scene/light_shadows.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/lights/setting_handlers.h"

namespace {

constexpr int noLight = -1;

// ---- The table

int32_t SetLamp(ScriptCall& call) {
    constexpr float range = 100;
    const Vec3 color = call.Vector(2);
    SetLight(DeviceOf(call), call.Int(0), call.Vector(1), color.x, color.y, color.z, call.Float(3),
             range);
    return 0;
}

template <Vec3 DeviceLight::*field>
int32_t SetLampVector(ScriptCall& call) {
    if (DeviceLight* light = ElementAt(call, 0, DeviceOf(call).lights)) {
        light->*field = call.Vector(1);
    }
    return 0;
}

template <float DeviceLight::*field>
int32_t SetLampNumber(ScriptCall& call) {
    if (DeviceLight* light = ElementAt(call, 0, DeviceOf(call).lights)) {
        light->*field = call.Float(1);
    }
    return 0;
}

template <float DeviceLight::*field>
float GetLampNumber(ScriptCall& call) {
    const DeviceLight* light = ElementAt(call, 0, DeviceOf(call).lights);
    return light != nullptr ? light->*field : 0;
}

// Of a negative number, daylight.
template <Vec3 DeviceLight::*field, auto ofDaylight>
int32_t GetLampVector(ScriptCall& call) {
    if (call.Int(0) < 0) {
        call.SetVector(1, SettingOf<ofDaylight>(call));
    } else if (const DeviceLight* light = ElementAt(call, 0, DeviceOf(call).lights)) {
        call.SetVector(1, light->*field);
    }
    return 0;
}

// A run share.
struct LampsAtStart {
    int startLightCount = -1;
};

void CountLamps(Session& session) {
    RunShare<LampsAtStart>(session).startLightCount = session.scenes->mainScene->lightCount;
}

int32_t GetLampCount(ScriptCall& call) {
    return RunShare<LampsAtStart>(call).startLightCount;
}

// ---- Which lamps reach a place

int32_t GetNearestLamp(ScriptCall& call) {
    return NearestLight(DeviceOf(call), call.Vector(0));
}

int32_t GetSecondNearestLamp(ScriptCall& call) {
    const RenderDevice& device = DeviceOf(call);
    const int nearest = NearestLight(device, call.Vector(0));
    return nearest >= 0 ? NearestLightExcept(device, nearest, call.Vector(0)) : noLight;
}

int32_t IsLit(const std::shared_ptr<const BspSolid>& shadows, const Vec3& point) {
    return shadows != nullptr && IsPointOutsideBspVolumes(*shadows, point);
}

int32_t IsLitByLamp(ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    const int light = call.Int(0);
    return IsSceneLight(scene, light) ? IsLit(scene.lights[light].shadowVolumes, call.Vector(1))
                                      : noLight;
}

int32_t IsLitByDaylight(ScriptCall& call) {
    return IsLit(CurrentScene(call).daylightShadowVolumes, call.Vector(0));
}

// ---- Lamps in view. Each frame finds them anew for itself.

struct VisibleLamps {
    std::vector<int> numbers; // ascending
};

int32_t FindVisibleLamps(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    std::vector<int>& numbers = SceneRunShare<VisibleLamps>(scene).numbers;
    if (DeviceOf(call).created) {
        ComputeVisibleLights(scene);
    }
    numbers.clear();
    for (const SceneLighting::VisibleLight& light : scene.visibleLights) {
        numbers.push_back(light.light);
    }
    std::ranges::sort(numbers);
    return static_cast<int32_t>(numbers.size());
}

int32_t GetVisibleLampCount(ScriptCall& call) {
    return static_cast<int32_t>(SceneRunShare<VisibleLamps>(CurrentScene(call)).numbers.size());
}

int32_t GetVisibleLamp(ScriptCall& call) {
    const int* number = ElementAt(call, 0, SceneRunShare<VisibleLamps>(CurrentScene(call)).numbers);
    return number != nullptr ? *number : noLight;
}

int32_t ForgetVisibleLamps(ScriptCall& call) {
    SceneRunShare<VisibleLamps>(CurrentScene(call)).numbers.clear();
    return 0;
}

// ---- The lamps of objects

int32_t LampOfRoom(const ScriptCall& call, const SceneRecord& scene, int room) {
    if (!IsWorldObject(scene, room)) {
        return daylightNumber;
    }
    const ObjectLights lights = FirstLightSlots(*scene.worldObjects[room]);
    const int* light = ElementAt(call, 1, lights);
    return light != nullptr ? *light : noLight;
}

int32_t GetLampOfWorldObject(ScriptCall& call) {
    return FindWorldObject(call, 0) != nullptr ? LampOfRoom(call, CurrentScene(call), call.Int(0))
                                               : daylightNumber;
}

int32_t GetLampOfAddedObject(ScriptCall& call) {
    const Object3D* object = FindAddedObject(call, 0);
    return object != nullptr ? LampOfRoom(call, CurrentScene(call), object->worldIndex)
                             : daylightNumber;
}

int32_t GetLampOfClone(ScriptCall& call) {
    const Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    const SceneRecord& scene = CurrentScene(call);
    if (IsWorldObject(scene, clone->insider)) {
        const Object3D& room = *scene.worldObjects[clone->insider];
        const bool hasFirst = room.lightSlots[0] != daylightNumber;
        return room.status == roomStatus ? room.lightSlots[hasFirst ? 0 : 1] : daylightNumber;
    }
    constexpr int lightBits = 3, litByDaylight = 2; // of status2
    const bool isOutside =
        IsAddedObject(scene, clone->source) &&
        (scene.addedObjects[clone->source]->status2 & lightBits) == litByDaylight;
    return isOutside ? daylightNumber : NearestLight(DeviceOf(call), PlaceOf(*clone).position);
}

constexpr ScriptHandler handlers[] = {
    {"setLight", SetLamp, Gate::Device},
    {"setLightPosition", SetLampVector<&DeviceLight::position>, Gate::Device},
    {"setLightColor", SetLampVector<&DeviceLight::color>, Gate::Device},
    {"setLightAttenuation", SetLampNumber<&DeviceLight::attenuation>, Gate::Device},
    {"setLightRange", SetLampNumber<&DeviceLight::range>, Gate::Device},
    {"getLightPosition", GetLampVector<&DeviceLight::position, &SceneRecord::lightDirection>,
     Gate::Device},
    {"getLightColor", GetLampVector<&DeviceLight::color, &SceneRecord::lightColor>, Gate::Device},
    {"getLightAttenuation", GetLampNumber<&DeviceLight::attenuation>, Gate::Device},
    {"getLightRange", GetLampNumber<&DeviceLight::range>, Gate::Device},
    {"getNumberLights", GetLampCount},

    {"getLightCloser", GetNearestLamp, Gate::Device},
    {"getSecondLightCloser", GetSecondNearestLamp, Gate::Device},
    {"getBSPLight", IsLitByLamp},
    {"getBSPDayLight", IsLitByDaylight},
    {"visibleLightsCalculate", FindVisibleLamps, Gate::Device},
    {"visibleLightsGetNb", GetVisibleLampCount},
    {"visibleLightsGetIndex", GetVisibleLamp},
    {"visibleLightsReset", ForgetVisibleLamps},
    {"getLightWorld", GetLampOfWorldObject},
    {"getLightAdded", GetLampOfAddedObject},
    {"getCloneLight", GetLampOfClone, Gate::Device},
};

} // namespace

void BindLightsLampFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::Start, CountLamps);
}
