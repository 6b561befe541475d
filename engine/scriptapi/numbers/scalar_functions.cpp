// Remainders, colours packed into one float, time, and a few single values.

#include "engine/game/game_playing.h"
#include "engine/game/run_settings.h"
#include "engine/render/render_device.h"
#include "engine/script/gate.h"
#include "engine/scriptapi/arguments/handlers.h"
#include "engine/session/game_run.h"

namespace {

int32_t Remainder(ScriptCall& call) {
    return call.Int(1) == 0 ? 0 : static_cast<int32_t>(int64_t{call.Int(0)} % call.Int(1));
}

// From 0 to just below 1.
float FractionalPart(float value) {
    const float part = value - std::floor(value);
    return part == 1 ? std::nextafter(1.0f, 0.0f) : part;
}

float Fraction(ScriptCall& call) {
    return FractionalPart(call.Float(0));
}

// ---- Colours

float PackFourChannels(ScriptCall& call) {
    return call.Float(3) + call.Float(2) / 256 + call.Float(1) / 65536 + call.Float(0) / 16777216;
}

float PackTwoChannels(ScriptCall& call) {
    return call.Float(1) + call.Float(0) / 256;
}

std::array<float, 4> FourChannels(float value) {
    const float r = FractionalPart(value * 16777216);
    const float g = FractionalPart(value * 65536) - r / 256;
    const float b = FractionalPart(value * 256) - g / 256;
    return {r, g, b, FractionalPart(value) - b / 256};
}

std::array<float, 4> TwoChannels(float value) {
    return {FractionalPart(value * 256), std::trunc(value * 256) / 256, 0, 0};
}

template <auto unpack>
int32_t UnpackChannels(ScriptCall& call) {
    if (call.count >= 2) {
        CopyAtMost(call.Floats(1), unpack(call.Float(0)));
    }
    return 0;
}

// ---- Time

float GetAnimationClock(ScriptCall& call) {
    return call.session->game->frameDT;
}

int32_t SetAnimationClock(ScriptCall& call) {
    call.session->game->frameDT = call.Float(0);
    return 0;
}

int32_t SetTimeMachine(ScriptCall& call) {
    RunShare<TimeMachine>(call).timeMachineSwitch = call.Int(0);
    return 0;
}

int32_t Wait(ScriptCall& call) {
    SleepScript(call.context, std::max(call.Int(0), 0) / 1000.0);
    return 0;
}

// ---- Single values

constexpr float widestNurbsBounds = 16;

int32_t SetLowerBounds(ScriptCall& call) {
    const auto bound = [&](int i) { return std::max(-widestNurbsBounds, call.Float(i)); };
    ThreadShare<NurbsBounds>(call).nurbsBoundsMin = {bound(0), bound(1), bound(2)};
    return 0;
}

int32_t SetUpperBounds(ScriptCall& call) {
    const auto bound = [&](int i) { return std::min(widestNurbsBounds, call.Float(i)); };
    ThreadShare<NurbsBounds>(call).nurbsBoundsMax = {bound(0), bound(1), bound(2)};
    return 0;
}

float GetDepthTerm(ScriptCall& call) {
    const RenderDevice& device = DeviceOf(call);
    return device.farPlane / (device.farPlane - device.nearPlane);
}

// Games choose their detail by it; all get that of a fast machine.
int32_t GetGigaFlops(ScriptCall&) {
    return 8000;
}

constexpr ScriptHandler handlers[] = {
    {"mod", Remainder, Gate::Free},
    {"fract", Fraction, Gate::Free},
    {"RGBToValue", PackFourChannels, Gate::Free},
    {"RGBToValue16", PackTwoChannels, Gate::Free},
    {"ValueToRGB", UnpackChannels<FourChannels>, Gate::Free},
    {"Value16ToRGB", UnpackChannels<TwoChannels>, Gate::Free},
    {"getDT", GetAnimationClock},
    {"setDT", SetAnimationClock},
    {"setTimeMachine", SetTimeMachine},
    {"waitMS", Wait},
    {"borneInf", SetLowerBounds},
    {"borneSup", SetUpperBounds},
    {"getQ", GetDepthTerm, Gate::Device},
    {"getGFLOPS", GetGigaFlops, Gate::Free},
};

} // namespace

void BindNumbersScalarFunctions(Session& session) {
    BindHandlers(session, handlers);
}
