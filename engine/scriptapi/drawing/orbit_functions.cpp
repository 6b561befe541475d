// The orbit on which the eye moves around the current object. Angles are 4,096ths of a turn.

#include "engine/scriptapi/arguments/scene_arguments.h"

namespace {

OrbitAngles& OrbitOf(const ScriptCall& call) {
    return CurrentScene(call).orbitAngles;
}

int32_t SetOrbit(ScriptCall& call) {
    OrbitOf(call) = {call.Int(0), call.Int(1), static_cast<float>(call.Int(2))};
    return 0;
}

int32_t SetOrbitAngles(ScriptCall& call) {
    OrbitOf(call).yaw = call.Int(0);
    OrbitOf(call).pitch = call.Int(1);
    return 0;
}

int32_t SetOrbitDistance(ScriptCall& call) {
    OrbitOf(call).distance = call.Float(0);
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

constexpr ScriptHandler handlers[] = {
    {"camera", SetOrbit},   {"setXYDep", SetOrbitAngles}, {"setZoom", SetOrbitDistance},
    {"getXCamera", GetYaw}, {"getYCamera", GetPitch},     {"getZoomCamera", GetDistance},
};

} // namespace

void BindOrbitFunctions(Session& session) {
    BindHandlers(session, handlers);
}
