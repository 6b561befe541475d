// What waves do to the reflections in water.

#include "engine/scene/scene_settings.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/lights/setting_handlers.h"
#include "engine/session/effect_clock.h"

namespace {

enum WaveValues : int { movements, speeds, secondSpeeds }; // see SceneReflections::waterEffect

int32_t SwitchWaves(ScriptCall& call) {
    constexpr int reflections = 30, none = 31, bentReflections = 36; // of SetSceneOption
    SetSceneOption(CurrentScene(call), call.Int(0) == 1   ? reflections
                                       : call.Int(0) == 2 ? bentReflections
                                                          : none);
    return 0;
}

int32_t SetMovement(ScriptCall& call) {
    Vec4& values = CurrentScene(call).waterEffect[movements];
    values.x = call.Float(0);
    values.y = call.Float(1);
    return 0;
}

int32_t SetSecondMovement(ScriptCall& call) {
    Vec4& values = CurrentScene(call).waterEffect[movements];
    values.z = call.Float(0);
    values.w = call.Float(1);
    return 0;
}

template <WaveValues which>
int32_t SetSpeed(ScriptCall& call) {
    Vec4& values = CurrentScene(call).waterEffect[which];
    values = {call.Float(0), call.Float(1), call.Float(2), values.w};
    return 0;
}

template <WaveValues which>
int32_t SetHypnosis(ScriptCall& call) {
    CurrentScene(call).waterEffect[which].w = call.Float(0);
    return 0;
}

int32_t ResetWaves(ScriptCall& call) {
    const SceneReflections usual;
    SceneRecord& scene = CurrentScene(call);
    scene.waterEffect[movements] = usual.waterEffect[movements];
    scene.waterEffect[speeds] = usual.waterEffect[speeds];
    return 0;
}

int32_t SetAspect(ScriptCall& call) {
    Vec3& aspect = CurrentScene(call).aspect;
    aspect = {call.Float(0), call.Float(1), aspect.z};
    return 0;
}

int32_t SetPicture(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const bool isSmall = call.Int(0) == 1;
    scene.waterSource = isSmall ? -6 : -8;
    scene.waterTarget = isSmall ? 50043 : 50045;
    return 0;
}

void MoveWaves(Session& session) {
    float& seconds = session.scenes->mainScene->aspect.z;
    seconds = NextEffectSecond(seconds, *session.game);
}

constexpr ScriptHandler handlers[] = {
    {"setWaterEffect", SwitchWaves},
    {"setWaterEffectMove", SetMovement},
    {"setWaterEffectWave", SetSecondMovement},
    {"setWaterEffectSpeed", SetSpeed<speeds>},
    {"setWaterEffectSpeedSecond", SetSpeed<secondSpeeds>},
    {"setWaterEffectHypnosis", SetHypnosis<speeds>},
    {"setWaterEffectHypnosisSecond", SetHypnosis<secondSpeeds>},
    {"setWaterEffectReset", ResetWaves},
    {"setWaterEffectAspect", SetAspect},
    {"setWaterEffectLevel", SetFloat<&SceneRecord::waterEffectLevel>},
    {"setWaterEffectDetails", SetPicture},
    {"setWaterEffectScaling", SetUnlessZero<&SceneRecord::waterScaling>},
    {"setWaterEffectLOD", SetIfOne<&SceneRecord::waterEffectLOD>},
    {"setUnderwaterColor", SetVector<&SceneRecord::underwaterLightColor>},
    {"getUnderwaterColor", GetVector<&SceneRecord::underwaterLightColor>},
};

} // namespace

void BindLightsWaterFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::AfterLoop, MoveWaves);
}
