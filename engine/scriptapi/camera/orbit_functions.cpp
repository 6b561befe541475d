// The orbit on which the eye moves around the current object. Angles are 4,096ths of a turn.

#include "engine/game/game_camera.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

namespace {

OrbitAngles& OrbitOf(const ScriptCall& call) {
    return CurrentScene(call).orbitAngles;
}

// A script that sets the orbit wants to see it again.
OrbitAngles& ReturnToOrbit(const ScriptCall& call) {
    RunShare<CameraRules>(call).placed.reset();
    return OrbitOf(call);
}

int32_t SetOrbit(ScriptCall& call) {
    ReturnToOrbit(call) = {call.Int(0), call.Int(1), static_cast<float>(call.Int(2))};
    return 0;
}

int32_t SetOrbitAngles(ScriptCall& call) {
    OrbitAngles& orbit = ReturnToOrbit(call);
    orbit.yaw = call.Int(0);
    orbit.pitch = call.Int(1);
    return 0;
}

int32_t SetOrbitDistance(ScriptCall& call) {
    ReturnToOrbit(call).distance = call.Float(0);
    return 0;
}

int32_t GetYaw(ScriptCall& call) {
    return OrbitOf(call).yaw;
}

int32_t GetPitch(ScriptCall& call) {
    return OrbitOf(call).pitch;
}

float GetDistance(ScriptCall& call) {
    return OrbitOf(call).distance;
}

// ---- An orbit of the game's own, in degrees

int32_t SetFreeOrbit(ScriptCall& call) {
    constexpr float unitsOfDegree = 4096.0f / 360;
    CameraRules& rules = RunShare<CameraRules>(call);
    rules.placed.reset();
    rules.freeOrbit = {call.Float(0) * unitsOfDegree, call.Float(1) * unitsOfDegree, call.Float(2)};
    rules.cameraRoll = call.Float(3);
    return 0;
}

int32_t EndFreeOrbit(ScriptCall& call) {
    RunShare<CameraRules>(call).freeOrbit.reset();
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"camera", SetOrbit},
    {"setXYDep", SetOrbitAngles},
    {"setZoom", SetOrbitDistance},
    {"getXCamera", GetYaw},
    {"getYCamera", GetPitch},
    {"getZoomCamera", GetDistance},
    {"cameraPosition", SetFreeOrbit},
    {"unSetCameraPosition", EndFreeOrbit},
};

} // namespace

void BindCameraOrbitFunctions(Session& session) {
    BindHandlers(session, handlers);
}
