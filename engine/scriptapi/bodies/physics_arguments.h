#pragma once

// Physics environments of the current scene, and the bodies in them. Whoever is handed one may
// change it: no step runs on another thread any more.

#include "engine/physics/physics_world.h"
#include "engine/runtime/physics/object_bodies.h"
#include "engine/scriptapi/arguments/mesh_shares.h"

inline ScenePhysics& PhysicsOf(const ScriptCall& call) {
    return SceneRunShare<ScenePhysics>(CurrentScene(call));
}

// Null: there is none with this number.
std::shared_ptr<PhysicsEnvironment> EnvironmentAt(const ScriptCall& call, int argument);
// The same, and "Parameters not initialized."
std::shared_ptr<PhysicsEnvironment> FindEnvironment(const ScriptCall& call, int argument);

// The body of an added object or of a clone; null: it has none.
Prop* AddedBodyAt(const ScriptCall& call, int argument);
Prop* CloneBodyAt(const ScriptCall& call, int argument);

// What scripts have set for all environments. A run share.
struct PhysicsSettings {
    float environmentRestitution = 0.3f, environmentFriction = 0.3f; // of ground
    int iterations = 10;
    int staticIterations = 1;
    bool fullProcessing = false; // steps have one length, and a call makes as many as have passed
    StepRules step;

    // Of new bodies, beside PropDefaults.
    float mulMass = 1, kMass = 10;
    int spherePartitionDegree = -1;
    bool lodForPhysics = false;

    float collisionLimit = 1.5f; // how hard a contact has to be, for some questions
};

// Where the last hard contacts were that a script asked for; breaking bodies fly apart from there.
struct LastImpact {
    Vec3 lastImpactPoint;
};

// For the bodies that are made next.
BodyRules BodyRulesOf(const ScriptCall& call);
