// The particles of physics worlds: drops that fall, keep apart and flow.

#include "engine/scriptapi/bodies/physics_arguments.h"

namespace {

constexpr int mostParticles = 1 << 20;

// ---- Of a world. Its number is the first argument.

template <void (*change)(const ScriptCall&, PhysicsWorld&)>
int32_t Change(ScriptCall& call) {
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    change(call, environment->world);
    return 0;
}

void Init(const ScriptCall& call, PhysicsWorld& world) {
    if (world.particles.empty()) {
        AllocateParticles(world, std::clamp(call.Int(1), 0, mostParticles));
    }
}

// In which they look for their neighbours.
void SetGrid(const ScriptCall& call, PhysicsWorld& world) {
    for (int axis = 0; axis < 3; axis++) {
        world.particleSettings.gridSize[axis] = call.Int(1 + axis);
    }
}

void Free(const ScriptCall&, PhysicsWorld& world) {
    FreeParticles(world);
}

void Reset(const ScriptCall&, PhysicsWorld& world) {
    for (PhysicsParticle& particle : world.particles) {
        particle.active = false;
        particle.dependency = true;
        particle.position = particle.velocity = {};
    }
}

void Add(const ScriptCall& call, PhysicsWorld& world) {
    AddParticleToWorld(world, call.Vector(1), call.Vector(2), call.Float(3), call.Int(4) == 1);
}

void SetInteraction(const ScriptCall& call, PhysicsWorld& world) {
    constexpr int mostIterations = 1000;
    world.particleSettings.radius = call.Float(1);
    world.particleSettings.iterations = std::clamp(call.Int(2), 0, mostIterations);
}

void SetTimeOfNew(const ScriptCall& call, PhysicsWorld& world) {
    world.particleSettings.timeScale = call.Float(1);
}

void SetWiderZone(const ScriptCall& call, PhysicsWorld& world) {
    const float limit = call.Float(2);
    world.particleSettings.farScale = call.Float(1);
    world.particleSettings.farLimit = limit >= 0 ? limit : ParticleSettings().farLimit;
}

void SetViscosity(const ScriptCall& call, PhysicsWorld& world) {
    ParticleSettings& settings = world.particleSettings;
    settings.velocityKeep = call.Float(1);
    settings.nearBlend = call.Float(2);
    settings.farBlend = call.Float(3);
}

template <class Change>
void ForEachActive(PhysicsWorld& world, int first, int end, Change change) {
    const int count = static_cast<int>(world.particles.size());
    for (int i = std::max(first, 0); i < std::min(end, count); i++) {
        if (world.particles[i].active) {
            change(world.particles[i]);
        }
    }
}

void SetGravity(const ScriptCall& call, PhysicsWorld& world) {
    ForEachActive(world, 0, mostParticles,
                  [&](PhysicsParticle& particle) { particle.gravityOn = call.Int(1) == 1; });
}

void Push(const ScriptCall& call, PhysicsWorld& world) {
    ForEachActive(world, call.Int(1), call.Int(2),
                  [&](PhysicsParticle& particle) { particle.push = call.Vector(3); });
}

void PushAll(const ScriptCall& call, PhysicsWorld& world) {
    ForEachActive(world, 0, mostParticles,
                  [&](PhysicsParticle& particle) { particle.push = call.Vector(1); });
}

// Without wind they keep their last push.
void SetWind(const ScriptCall& call, PhysicsWorld& world) {
    const bool isOn = call.Int(1) == 1;
    ForEachActive(world, 0, mostParticles, [&](PhysicsParticle& particle) {
        particle.keepPush = isOn;
        particle.push = isOn ? call.Vector(2) : particle.push;
    });
}

// ---- Of a single one. Its number is the second argument; one that doesn't exist is ignored.

template <void (*use)(const ScriptCall&, PhysicsParticle&)>
int32_t Use(ScriptCall& call) {
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    if (PhysicsParticle* particle = ElementAt(call, 1, environment->world.particles)) {
        use(call, *particle);
    }
    return 0;
}

template <bool PhysicsParticle::*field>
void SetSwitch(const ScriptCall& call, PhysicsParticle& particle) {
    particle.*field = call.Int(2) == 1;
}
template <Vec3 PhysicsParticle::*field>
void SetVector(const ScriptCall& call, PhysicsParticle& particle) {
    particle.*field = call.Vector(2);
}
template <Vec3 PhysicsParticle::*field>
void GetVector(const ScriptCall& call, PhysicsParticle& particle) {
    call.SetVector(2, particle.*field);
}
void SetAge(const ScriptCall& call, PhysicsParticle& particle) {
    particle.age = call.Float(2);
}

int32_t IsActive(ScriptCall& call) {
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    const PhysicsParticle* particle = ElementAt(call, 1, environment->world.particles);
    return particle != nullptr && particle->active ? 1 : 0;
}

float GetAge(ScriptCall& call) {
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    const PhysicsParticle* particle = ElementAt(call, 1, environment->world.particles);
    return particle != nullptr ? particle->age : 0;
}

// How many touched the static mesh in a sub-step, and the box in which they did.
int32_t IsAnyCollidingMesh(ScriptCall& call) {
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    const ParticleHitRecord* record = ElementAt(call, 1, environment->world.particleHits);
    if (record == nullptr || !record->hit) {
        return 0;
    }
    call.SetVector(2, record->min);
    call.SetVector(3, record->max);
    return std::max(1, record->hitCount / std::max(record->subSteps, 1));
}

constexpr ScriptHandler handlers[] = {
    {"initParticles", Change<Init>},
    {"initParticlesBounds", Change<SetGrid>},
    {"freeParticles", Change<Free>},
    {"resetParticles", Change<Reset>},
    {"addParticle", Change<Add>},
    {"setGravityParticles", Change<SetGravity>},
    {"setInteractionParticles", Change<SetInteraction>},
    {"setIterParticles", Change<SetTimeOfNew>},
    {"setInteractionMulParticles", Change<SetWiderZone>},
    {"setViscosityParticles", Change<SetViscosity>},
    {"setPushParticles", Change<Push>},
    {"setPushAllParticles", Change<PushAll>},
    {"setWindParticles", Change<SetWind>},
    {"setParticlesActive", Use<SetSwitch<&PhysicsParticle::active>>},
    {"setParticlesXYZ", Use<SetVector<&PhysicsParticle::position>>},
    {"setParticlesTime", Use<SetAge>},
    {"setParticlesVitXYZ", Use<SetVector<&PhysicsParticle::velocity>>},
    {"setParticlesDependency", Use<SetSwitch<&PhysicsParticle::dependency>>},
    {"getParticlesActive", IsActive},
    {"getParticlesXYZ", Use<GetVector<&PhysicsParticle::position>>},
    {"getParticlesTime", GetAge},
    {"getParticlesVitXYZ", Use<GetVector<&PhysicsParticle::velocity>>},
    {"isAnyParticlesCollidingMesh", IsAnyCollidingMesh},
};

} // namespace

void BindParticlesPhysicsParticleFunctions(Session& session) {
    BindHandlers(session, handlers);
}
