// The motion of a flame that a script keeps and draws itself.

#include "engine/runtime/particles/petals.h"
#include "engine/scriptapi/arguments/handlers.h"

namespace {

float Move(const ScriptCall& call, const Vec3& velocity, float shrinking) {
    Vec3 position = call.Vector(0);
    const float radius =
        MoveFlame(position, velocity, call.Float(2), call.Float(3), call.Float(4), shrinking);
    call.SetVector(0, position);
    return radius;
}

float MoveFlameOfScript(ScriptCall& call) {
    return Move(call, call.Vector(1), 0.0025f);
}

// It rises ever faster.
float MoveBasicFlame(ScriptCall& call) {
    Vec3 velocity = call.Vector(1);
    velocity.y -= 0.005f * call.Float(4);
    call.SetVector(1, velocity);
    return Move(call, velocity, 0.005f);
}

constexpr ScriptHandler handlers[] = {{"fireCalculate", MoveFlameOfScript},
                                      {"fireCalculateBasic", MoveBasicFlame}};

} // namespace

void BindParticlesFlameFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Free);
}
