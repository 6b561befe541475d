#include "engine/scriptapi/arguments/handlers.h"

#include <cassert>

#include "engine/script/gate.h"
#include "engine/scriptapi/arguments/overbounds.h"
#include "engine/session/game_host.h"

void BindHandlers(Session& session, std::span<const ScriptHandler> handlers, Gate gate) {
    BindScriptHandlers(session.script->api, handlers, gate);
}

GameHost& HostOf(const ScriptCall& call) {
    return *call.session->host;
}

RenderDevice& DeviceOf(const ScriptCall& call) {
    // Without the gate it would only fail for the few scripts that have threads.
    assert(call.function.intHandler == IntGate(Gate::Device) ||
           call.function.floatHandler == FloatGate(Gate::Device));
    return *HostOf(call).device;
}

bool CheckIndex(const ScriptCall& call, int argument, int64_t count) {
    const int index = call.Int(argument);
    if (index >= 0 && index < count) {
        return true;
    }
    FailOverbounds(call, index, count);
    return false;
}

size_t ByteCount(int64_t a, int64_t b, int64_t c) {
    if (a <= 0 || b <= 0 || c <= 0) {
        return 0;
    }
    int64_t product = 0;
    const bool isTooLarge =
        __builtin_mul_overflow(a, b, &product) || __builtin_mul_overflow(product, c, &product);
    return static_cast<size_t>(isTooLarge ? INT64_MAX : product);
}
