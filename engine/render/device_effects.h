#pragma once

// The device's own effects, for buffers that have none. Each is compiled when the device is created
// or when it is first needed (engine/shader/builtin_effects.h).

#include <array>
#include <cstdint>
#include <memory>

#include "engine/render/vertex_buffer.h"

struct RenderDevice;

// In the order of BuiltinEffects.
enum class DeviceEffect : uint8_t {
    Diffuse,
    DiffuseAlphaTest,
    DiffuseModel,
    DiffuseAlphaTestModel,
    DiffuseOnly,
    Quads,
    QuadsBlend,
    QuadsOfTarget, // as Quads, for textures that are render targets
    QuadsAlphaTest,
    Quad2,
    QuadBlur,
    QuadBump,
    QuadSpecular,
    QuadGlow,
    QuadGlow2,
    Multi00,
    Multi00AlphaTest,
    Multi01,
    Multi01AlphaTest,
    Multi10,
    Multi10AlphaTest,
    Multi11,
    Multi11AlphaTest,
    LitMorph,
    LitSpecularMorph,
    LitMorphAlphaTest,
    LitSpecularMorphAlphaTest,
    Lit,
    LitAlphaTest,
    LitSpecular,
    LitSpecularAlphaTest,
    StencilSimple,
    StencilAlternative,
    StencilSimpleMorph,
    StencilAlternativeMorph,
    Environment1,
    Environment1Morph,
    Environment2,
    Environment2Morph,
    Bump,
    BumpStencil,
    BumpAnimated,
    BumpDisplace,
    BumpDisplaceStencil,
    PointClouds,
    Count
};

// The device's share.
struct DeviceEffects {
    std::array<std::unique_ptr<VertexBuffer>, static_cast<size_t>(DeviceEffect::Count)> buffers;
};

// Called when the device is created.
void CreateDeviceEffects(RenderDevice& device);

// The buffer that holds the effect, for SetCurrentEffectBuffer and the setters. It has no effect
// when that doesn't compile, which is reported once.
VertexBuffer& EnsureBuiltinEffect(RenderDevice& device, DeviceEffect effect);
