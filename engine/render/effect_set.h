#pragma once

// The built-in effects that scenes draw their objects with: a pass for each kind of light, shadow
// and surface. Scripts can put effects of their own in their place.

#include <array>
#include <memory>
#include <string_view>

#include "engine/math/vectors.h"
#include "engine/mesh/object3d.h"
#include "engine/render/vertex_buffer.h"

struct RenderDevice;

constexpr int sceneEffectCount = 128;
constexpr int sceneEffectIds = 123; // effects that scripts can replace

// What a scene's settings say about its effects.
struct EffectSetOptions {
    int shadingMethod = 0; // 0 to 3; each one adds effects to those of the one before
    bool bumpStage = false;
    Vec3 lightMultiplier = {0, 10, 0}; // "MULTI"
};

// effect_set.cpp adds what it needs.
struct EffectSet {
    std::array<std::shared_ptr<VertexBuffer>, sceneEffectCount> effects; // by their order; null:
                                                                         // not built yet
};

// Builds what the shading method needs and is missing. Effects that don't compile are named in the
// log and stay without effect.
void CreateEffectSet(RenderDevice& device, EffectSet& set, const EffectSetOptions& options);
