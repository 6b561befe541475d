// The waves on water.

#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

namespace {

int32_t SetWaterEffectWave(ScriptCall& call) {
    Vec4& parameters = CurrentScene(call).waterEffect[0];
    parameters.z = call.Float(0);
    parameters.w = call.Float(1);
    return 0;
}

constexpr ScriptHandler handlers[] = {{"setWaterEffectWave", SetWaterEffectWave}};

} // namespace

void BindWaveFunctions(Session& session) {
    BindHandlers(session, handlers);
}
