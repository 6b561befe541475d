#pragma once

// What the four shading methods do differently. All else is the same for all of them.

#include <array>

#include "engine/scene/drawing/scene_pass.h"

struct ShadingMethod {
    ShadowTest shadowTest;
    bool usesVolumes;   // the stencil gets its marks from shadow volumes; else from maps
    bool hasSoftEdges;  // of shadows
    int shadowedLights; // how many of an object's lights throw shadows onto it
};

constexpr std::array<ShadingMethod, 4> shadingMethods = {{
    {ShadowTest::Stencil, true, false, 3},  // edges stencil
    {ShadowTest::Stencil, false, false, 2}, // shadow mapping
    {ShadowTest::Maps, false, false, 3},    // full shadow maps
    {ShadowTest::Maps, false, true, 3},     // soft shadows
}};

// Scripts may choose any number for the lamps of objects: these draw as the nearest method.
inline const ShadingMethod& ShadingMethodOf(const ScenePass& pass) {
    return shadingMethods[std::clamp(pass.method, 0, 3)];
}

// Builds the built-in effects of the pass's method that the scene doesn't have yet: scripts may
// choose a method for single draws.
void EnsureEffects(ScenePass& pass);
