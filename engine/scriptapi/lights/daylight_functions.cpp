// The light that is everywhere, and that of the sun.

#include "engine/game/sky_dome.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/daylight_glow.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/scene/scene_settings.h"
#include "engine/scriptapi/lights/setting_handlers.h"

namespace {

template <Vec4 KeptLighting::*field>
int32_t SetMainAmbient(ScriptCall& call) {
    const Vec3 color = call.Vector(0);
    Vec4& ambient = call.session->scenes->mainScene.get()->*field;
    ambient = {color.x, color.y, color.z, ambient.w};
    return 0;
}

int32_t SetTimeOfDay(ScriptCall& call) {
    RunShare<DayNight>(call) = {.night = call.Float(0), .red = call.Float(1)};
    return 0;
}

int32_t SwitchSunGlow(ScriptCall& call) {
    constexpr int on = 32, off = 33; // of SetSceneOption
    SetSceneOption(CurrentScene(call), call.Int(0) == 1 ? on : off);
    return 0;
}

int32_t GetPlaceOfSun(ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    call.SetVector(0, scene.target - scene.lightDirection *
                                         ReachOfSunMap(*call.session->drawing, scene).distance);
    return 0;
}

int32_t DrawSunGlow(ScriptCall& call) {
    SetRenderState(DeviceOf(call), renderCull, cullBack);
    DrawDayLightToScreen(CurrentScene(call));
    return 0;
}

int32_t DrawSunGlowAt(ScriptCall& call) {
    SetRenderState(DeviceOf(call), renderCull, cullBack);
    DrawDayLightVectorGlow(CurrentScene(call), call.Vector(0));
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setAmbient", SetVector<&SceneRecord::ambient>},
    {"getAmbient", GetVector<&SceneRecord::ambient>},
    {"setAmbientSecond", SetVector<&SceneRecord::ambient2>},
    {"getAmbientSecond", GetVector<&SceneRecord::ambient2>},
    {"setPrimaryAmbient", SetMainAmbient<&SceneRecord::ambient>},
    {"setPrimaryAmbientSecond", SetMainAmbient<&SceneRecord::ambient2>},

    {"setDayLightColor", SetVector<&SceneRecord::lightColor>},
    {"getDayLightColor", GetVector<&SceneRecord::lightColor>},
    {"setDayLightVector", SetVector<&SceneRecord::lightDirection>},
    {"getDayLightVector", GetVector<&SceneRecord::lightDirection>},
    {"setDayNight", SetTimeOfDay},
    {"setDayLightScale", SetFloat<&SceneRecord::dayLightScale>},
    {"setDayLightSpot", SwitchSunGlow},
    {"setDaylightDistance", SetFloat<&DrawingState::daylightDistance>},
    {"getDaylightDistance", Get<&DrawingState::daylightDistance>},
    {"setDaylightMinDistance", SetFloat<&DrawingState::daylightMinDistance>},
    {"getLightExterior", GetPlaceOfSun},
    {"renderDrawDaylight", SetIfOne<&SceneRecord::renderDrawDaylight>},
    {"renderDrawLights", SetIfOne<&SceneRecord::renderDrawLights>},
    {"renderDrawDayLightToScreen", DrawSunGlow, Gate::Device},
    {"renderDrawDayLightVector", DrawSunGlowAt, Gate::Device},
};

} // namespace

void BindLightsDaylightFunctions(Session& session) {
    BindHandlers(session, handlers);
}
