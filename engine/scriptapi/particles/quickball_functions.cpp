// Quickballs: drops that melt into each other.

#include "engine/game/game_particles.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/bodies/physics_arguments.h"

namespace {

Quickballs& State(const ScriptCall& call) {
    return RunShare<Quickballs>(call);
}

int32_t AddBall(const ScriptCall& call, const Vec3& position, float radius) {
    Quickballs& state = State(call);
    if (std::ssize(state.balls) >= maximumQuickballs) {
        return -1;
    }
    state.balls.push_back({position, radius});
    state.boxMin = {std::min(state.boxMin.x, position.x), std::min(state.boxMin.y, position.y),
                    std::min(state.boxMin.z, position.z)};
    state.boxMax = {std::max(state.boxMax.x, position.x), std::max(state.boxMax.y, position.y),
                    std::max(state.boxMax.z, position.z)};
    return 0;
}

int32_t Add(ScriptCall& call) {
    return AddBall(call, VectorFrom(call, 0), call.Float(3));
}

int32_t AddVector(ScriptCall& call) {
    return AddBall(call, call.Vector(0), call.Float(1));
}

int32_t AddParticles(ScriptCall& call) {
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    for (const PhysicsParticle& particle : environment->world.particles) {
        if (particle.active) {
            AddBall(call, particle.position, call.Float(1));
        }
    }
    return 0;
}

int32_t Reset(ScriptCall& call) {
    const Quickballs fresh;
    Quickballs& state = State(call);
    state.balls.clear();
    state.boxMin = fresh.boxMin;
    state.boxMax = fresh.boxMax;
    state.setup = fresh.setup;
    return 0;
}

int32_t ResetAndMore(ScriptCall& call) {
    const Vec3 usual = Quickballs().setup;
    State(call).balls.clear();
    State(call).setup = {usual.x, usual.y, call.Float(0)};
    return 0;
}

int32_t SetUp(ScriptCall& call) {
    State(call).setup = {call.Float(0), call.Float(1), 0};
    return 0;
}

int32_t SetUpAndMore(ScriptCall& call) {
    State(call).setup = VectorFrom(call, 0);
    return 0;
}

int32_t SetLight(ScriptCall& call) {
    State(call).brightness = call.Float(0);
    State(call).addition = call.Float(1);
    return 0;
}

int32_t SetScale(ScriptCall& call) {
    State(call).scale = call.Float(0);
    return 0;
}

int32_t SetSprite(ScriptCall& call) {
    State(call).spriteTexture = call.Int(0);
    return 0;
}

template <bool Quickballs::*field>
int32_t SetSwitch(ScriptCall& call) {
    State(call).*field = call.Int(0) == 1;
    return 0;
}

template <std::shared_ptr<VertexBuffer> Quickballs::*effect>
int32_t SetBlackEffect(ScriptCall& call) {
    const ScriptShader* shader = ElementAt(call, 0, CurrentScene(call).scriptShaders);
    State(call).*effect = shader != nullptr ? shader->buffer : nullptr;
    return 0;
}

int32_t DrawWith(const ScriptCall& call, QuickballLook look,
                 const std::shared_ptr<VertexBuffer>& ownEffect = nullptr) {
    SceneRecord& scene = CurrentScene(call);
    if (scene.device != nullptr) {
        DrawQuickballs(*call.session->drawing, scene, State(call),
                       SessionShare<ParticleBuffers>(call).quickballs,
                       {.texture = DeviceTexture(call, 0),
                        .alpha = call.Float(2),
                        .light = call.Vector(1),
                        .look = look,
                        .ownEffect = ownEffect});
    }
    return 0;
}

template <QuickballLook look>
int32_t Draw(ScriptCall& call) {
    return DrawWith(call, look);
}

int32_t DrawByOwner(ScriptCall& call) {
    const ScriptShader* shader = ElementAt(call, 3, CurrentScene(call).scriptShaders);
    if (shader == nullptr) {
        return -1;
    }
    return shader->buffer != nullptr ? DrawWith(call, QuickballLook::Solid, shader->buffer) : 0;
}

constexpr ScriptHandler handlers[] = {
    {"quickballAdd", Add},
    {"quickballAddV", AddVector},
    {"quickballEnvPhysicAdd", AddParticles},
    {"quickballReset", Reset},
    {"quickballResetAndMore", ResetAndMore},
    {"quickballSetup", SetUp},
    {"quickballSetupAndMore", SetUpAndMore},
    {"quickballSetParams", SetLight},
    {"quickballSetScale", SetScale},
    {"quickballSetSprite", SetSprite},
    {"quickballDrawSilhouette", SetSwitch<&Quickballs::drawsSilhouette>},
    {"quickballZFight", SetSwitch<&Quickballs::hiddenByObjects>},
    {"quickballSetShaderBlack", SetBlackEffect<&Quickballs::blackEffect>, Gate::Device},
    {"quickballSetShaderBlackMorph", SetBlackEffect<&Quickballs::blackMorphEffect>, Gate::Device},
    {"quickballDraw", Draw<QuickballLook::Solid>, Gate::Device},
    {"quickballSmokeDraw", Draw<QuickballLook::Smoke>, Gate::Device},
    {"quickballCloudDraw", Draw<QuickballLook::Cloud>, Gate::Device},
    {"quickballOwnerDraw", DrawByOwner, Gate::Device},
};

} // namespace

void BindParticlesQuickballFunctions(Session& session) {
    BindHandlers(session, handlers);
}
