#pragma once

#include <gtest/gtest.h>

#include "engine/physics/physics_step.h"
#include "engine/physics/static_meshes.h"
#include "engine/physics/tests/bodies.h"
#include "engine/physics/world_props.h"

// A world that owns its bodies, with the script's time step at 30 frames in a second.
struct TestWorld {
    std::vector<std::unique_ptr<Prop>> bodies;
    std::unique_ptr<Object3D> ground;
    PhysicsWorld world;

    TestWorld() {
        world.timeStep = 0.035f;
        world.staticIterations = 1;
    }
    Prop& Add(std::unique_ptr<Prop> prop) {
        EXPECT_TRUE(AddDynamicPropToWorld(world, *prop));
        bodies.push_back(std::move(prop));
        return *bodies.back();
    }
    void AddGround(float size, int cells) {
        ground = MakeGround(size, cells);
        ASSERT_NE(AddStaticMeshToWorld(world, *ground, 0.3f, 0.3f), nullptr);
    }
    void Run(int steps, const StepRules& rules = {}) {
        for (int i = 0; i < steps; i++) {
            RunPhysicsStep(world, rules);
        }
    }
};
