#pragma once

#include "engine/physics/physics_world.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

// The physics world of the world object that the argument numbers, when its step is over. Null: it
// has none, which is reported.
inline PhysicsWorld* FindParticleWorld(const ScriptCall& call, int argument) {
    const SceneRecord& scene = CurrentScene(call);
    const int object = call.Int(argument);
    PhysicsWorld* world =
        IsWorldObject(scene, object) ? scene.worldStates[object].physicsWorld.get() : nullptr;
    if (world == nullptr) {
        call.Fail(notInitialized);
        return nullptr;
    }
    WaitPhysicsStep(*world);
    return world;
}
