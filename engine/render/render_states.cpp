#include "engine/render/render_states.h"

#include <algorithm>
#include <optional>

#include "engine/render/render_device.h"
#include "engine/shader/render_state_block.h"

namespace {

// Values that only set an entry of the cache.
struct CachedValue {
    int type;
    int value;
    int slot;
    int stored;
};

constexpr CachedValue cachedValues[] = {
    {renderNewTextures, 0x8, cachedNewClamped, 1},
    {renderNewTextures, 0x9, cachedNewClamped, 0},
    {renderNewTextures, withMipmaps, cachedNewMipmaps, 1},
    {renderNewTextures, withoutMipmaps, cachedNewMipmaps, 0},
    {renderTargetSetup, 0x24, cachedSquareTargets, 1},
    {renderTargetSetup, 0x25, cachedSquareTargets, 0},
    {renderEnvironmentMap, 0x40, cachedEnvironmentMap, 1},
    {renderEnvironmentMap, 0x3F, cachedEnvironmentMap, 0},
    {renderProjections, projectionsKept, cachedProjections, 0},
    {renderProjections, projectionsDrawn, cachedProjections, 1},
    {renderBlendGroups, 0x42, cachedBlendGroups, 0},
    {renderBlendGroups, 0x41, cachedBlendGroups, 1},
    {renderBlendGroups, 0x43, cachedBlendGroups, 2},
    {renderBlendGroups, 0x4C, cachedBlendGroups, 3},
    {renderVertexProcessing, 1, 82, 1},
    {renderVertexProcessing, 0, 82, 0},
    {renderShadowVolumes, shadowVolumesDepthFail, cachedShadowVolumes, 1},
    {renderShadowVolumes, shadowVolumesPlain, cachedShadowVolumes, 2},
    {renderShadowVolumes, shadowVolumesCapped, cachedShadowVolumes, 0},
    {renderShadowVolumes, 0x5E, 72, 1},
    {renderShadowVolumes, 0x5F, 72, 0},
    {renderPresentInterval, 0x51, 76, 1},
    {renderPresentInterval, 0x52, 76, 0},
    {renderPresentInterval, 0x53, 76, 2},
    {renderPresentInterval, 0x54, 76, 3},
    {renderTileCopies, 0x56, cachedTileCopies, 1},
    {renderTileCopies, 0x57, cachedTileCopies, 0},
    {30, 1, 103, 1},
    {30, 0, 103, 0},
    {33, 0x5C, 73, 1},
    {33, 0x5D, 73, 0},
    {renderMipmapFilter, 0x108, 102, 1},
    {renderMipmapFilter, 0x109, 102, 0},
};

constexpr CachedValue defaultCache[] = {
    {0, 0, 65, 0},
    {0, 0, cachedLightmapRotation, 1},
    {0, 0, cachedMaximumTextureSize, 256},
    {0, 0, cachedProjections, 1},
    {0, 0, cachedShadowVolumes, 0},
    {0, 0, 71, 0},
    {0, 0, 72, 1},
    {0, 0, 73, 0},
    {0, 0, cachedTarget, screenTargetId},
    {0, 0, cachedEnvironmentMap, 1},
    {0, 0, 76, 1},
    {0, 0, cachedSquareTargets, 1},
    {0, 0, cachedBlend, 0},
    {0, 0, 79, 0},
    {0, 0, cachedCull, 0},
    {0, 0, cachedDepth, 1},
    {0, 0, 82, 1},
    {0, 0, 83, 0},
    {0, 0, 84, 0},
    {0, 0, cachedDepthFailCounts, 0},
    {0, 0, cachedTileCopies, 1},
    {0, 0, 87, 0},
    {0, 0, cachedNewMipmaps, 0},
    {0, 0, cachedNewClamped, 0},
    {0, 0, 90, 0},
    {0, 0, 97, 0},
    {0, 0, cachedBumpAnimation, 0},
    {0, 0, 99, 0},
    {0, 0, cachedBlendGroups, 1},
    {0, 0, cachedEnvironmentStages, 1},
    {0, 0, 102, 1},
    {0, 0, cachedPass, passRender},
    {0, 0, cachedBlend2D, 0},
    {0, 0, 106, 0},
};

// ---- Depth, culling, blending

void ApplyDepth(GpuPipelineState& pipeline, int value) {
    constexpr std::pair<int, GpuCompare> compares[] = {
        {depthLess, GpuCompare::Less},
        {depthGreater, GpuCompare::Greater},
        {depthAlways, GpuCompare::Always},
        {depthLessOrEqual, GpuCompare::LessOrEqual},
        {depthGreaterOrEqual, GpuCompare::GreaterOrEqual},
        {depthEqual, GpuCompare::Equal},
        {depthNotEqual, GpuCompare::NotEqual},
        {depthLessOrEqualToo, GpuCompare::LessOrEqual}};
    if (value == depthOff || value == depthOffToo) {
        pipeline.depthTest = pipeline.depthWrite = false;
    } else if (value == depthOn || value == depthOnToo) {
        pipeline.depthTest = pipeline.depthWrite = true;
    } else if (value == depthNoWrite) {
        pipeline.depthWrite = false;
    }
    for (const auto& [number, compare] : compares) {
        if (value == number) {
            pipeline.depthCompare = compare;
        }
    }
}

void ApplyCull(GpuPipelineState& pipeline, int value) {
    if (value == cullNone) {
        pipeline.cull = GpuCull::None;
    } else if (value == cullFront) {
        pipeline.cull = GpuCull::Front;
    } else if (value == cullBack) {
        pipeline.cull = GpuCull::Back;
    }
}

void ApplyDepthBias(GpuPipelineState& pipeline, int steps) {
    pipeline.depthBiasSlope = static_cast<float>(steps) * -0.3f;
}

void SetFactors(GpuPipelineState& pipeline, GpuBlendFactor sourceColor, GpuBlendFactor targetColor,
                GpuBlendFactor sourceAlpha, GpuBlendFactor targetAlpha) {
    pipeline.sourceColor = sourceColor;
    pipeline.targetColor = targetColor;
    pipeline.sourceAlpha = sourceAlpha;
    pipeline.targetAlpha = targetAlpha;
}

// The mode of cachedBlend for a value of renderBlend, or -1.
int BlendMode(int value) {
    constexpr int values[] = {blendOff,      blendAlpha,        blendAlphaAdd,
                              blendMultiply, blendInverseAlpha, blendAdd};
    const auto found = std::ranges::find(values, value);
    return found == std::end(values) ? -1 : static_cast<int>(found - values);
}

// ---- Stencil

constexpr GpuStencilOperation keep = GpuStencilOperation::Keep;
constexpr GpuStencilOperation zero = GpuStencilOperation::Zero;
constexpr GpuStencilOperation replace = GpuStencilOperation::Replace;
constexpr GpuStencilOperation increment = GpuStencilOperation::IncrementWrapped;

struct StencilMode {
    int value;
    uint8_t reference;
    bool test;
    GpuStencilFace face; // both
};

constexpr StencilMode stencilModes[] = {
    {stencilSetOne, 1, true, {keep, keep, replace, GpuCompare::Always}},
    {stencilEqualZero, 0, true, {keep, keep, keep, GpuCompare::Equal}},
    {stencilEqualOne, 1, true, {keep, keep, keep, GpuCompare::Equal}},
    {stencilNotOne, 1, true, {keep, keep, keep, GpuCompare::NotEqual}},
    {stencilNotZero, 0, true, {keep, keep, keep, GpuCompare::NotEqual}},
    {stencilAtLeastOne, 1, true, {keep, keep, keep, GpuCompare::LessOrEqual}},
    {stencilAtMostOne, 1, true, {keep, keep, keep, GpuCompare::GreaterOrEqual}},
    {stencilSetZero, 0, true, {keep, keep, replace, GpuCompare::Always}},
    {stencilClearNotZero, 0, true, {increment, increment, zero, GpuCompare::NotEqual}},
    {stencilReplaceNotZero, 0, true, {keep, keep, replace, GpuCompare::NotEqual}},
    {stencilReplaceEqualZero, 0, true, {keep, keep, replace, GpuCompare::Equal}},
    {stencilOff, 1, false, {keep, keep, keep, GpuCompare::Always}},
};

// Front faces alone count.
constexpr std::pair<int, GpuStencilOperation> stencilCounts[] = {
    {stencilIncrement, GpuStencilOperation::IncrementWrapped},
    {stencilDecrement, GpuStencilOperation::DecrementWrapped},
    {stencilIncrementClamped, GpuStencilOperation::IncrementClamped},
    {stencilDecrementClamped, GpuStencilOperation::DecrementClamped}};

void ApplyStencil(DrawStates& states, int value) {
    GpuPipelineState& pipeline = states.pipeline;
    if (value >= stencilMark) {
        const bool marks = value <= stencilDrawMarked;
        states.stencilReference =
            static_cast<uint8_t>(value - (marks ? stencilMark : stencilDrawMarked));
        pipeline.stencilTest = true;
        pipeline.stencilFront = {keep, keep, replace,
                                 marks ? GpuCompare::Always : GpuCompare::Equal};
        return;
    }
    for (const auto& [number, count] : stencilCounts) {
        if (value == number) {
            states.stencilReference = 1;
            pipeline.stencilTest = true;
            pipeline.stencilFront.fail = keep;
            pipeline.stencilFront.depthFail = states.countsDepthFailures ? count : keep;
            pipeline.stencilFront.pass = count;
        }
    }
    const auto mode = std::ranges::find(stencilModes, value, &StencilMode::value);
    if (mode != std::end(stencilModes)) {
        states.stencilReference = mode->reference;
        pipeline.stencilTest = mode->test;
        pipeline.stencilFront = pipeline.stencilBack = mode->face;
    }
}

// ---- Passes

void ApplyPass(DrawStates& states, int pass) {
    GpuPipelineState& pipeline = states.pipeline;
    const bool isUnseen =
        pass == passStencil || pass == passStencilDepthFail || pass == passDepthOnly;
    if (isUnseen) {
        SetFactors(pipeline, GpuBlendFactor::Zero, GpuBlendFactor::One, GpuBlendFactor::Zero,
                   GpuBlendFactor::One);
        pipeline.blend = true;
    } else {
        ApplyBlendMode(states, 0);
    }
    if (pass == passDepthOnly) {
        return;
    }
    pipeline.depthTest = pass != passStencilDepthFail;
    pipeline.depthWrite = pass == passRender || pass == passStencilAndDepth;
    if (pass != passStencilAndDepth) {
        pipeline.depthCompare = GpuCompare::LessOrEqual;
    }
    pipeline.stencilTest = pass != passRender;
    pipeline.stencilFront = pipeline.stencilBack = {};
    if (pass == passStencilDepthFail) {
        pipeline.stencilFront.depthFail = replace;
    }
    if (pass == passStencil || pass == passStencilDepthFail) {
        states.countsDepthFailures = pass == passStencilDepthFail;
    }
}

bool IsPass(int value) {
    constexpr int passes[] = {passStencil,          passRender,    passBoth,
                              passStencilDepthFail, passDepthOnly, passStencilAndDepth};
    return std::ranges::find(passes, value) != std::end(passes);
}

// ---- States of effects

template <typename Value, size_t count>
std::optional<Value> FindValue(const std::pair<int, Value> (&table)[count], int code) {
    const auto found = std::ranges::find(table, code, &std::pair<int, Value>::first);
    return found == std::end(table) ? std::nullopt : std::optional(found->second);
}

constexpr std::pair<int, GpuBlendFactor> effectFactors[] = {
    {stateZero, GpuBlendFactor::Zero},
    {stateOne, GpuBlendFactor::One},
    {stateSrcColor, GpuBlendFactor::SourceColor},
    {stateInvSrcColor, GpuBlendFactor::InverseSourceColor},
    {stateSrcAlpha, GpuBlendFactor::SourceAlpha},
    {stateInvSrcAlpha, GpuBlendFactor::InverseSourceAlpha},
    {stateDstAlpha, GpuBlendFactor::TargetAlpha},
    {stateInvDstAlpha, GpuBlendFactor::InverseTargetAlpha},
    {stateDstColor, GpuBlendFactor::TargetColor},
    {stateInvDstColor, GpuBlendFactor::InverseTargetColor}};

constexpr std::pair<int, int> effectCulls[] = {
    {stateNone, cullNone}, {stateCw, cullFront}, {stateCcw, cullBack}};

constexpr std::pair<int, int> effectPasses[] = {{stateStencil, passStencil},
                                                {stateRender, passRender},
                                                {stateBoth, passBoth},
                                                {stateZBuffer, passDepthOnly},
                                                {stateBothZ, passStencilAndDepth}};

constexpr std::pair<int, int> effectStencils[] = {
    {stateIncrement, stencilIncrement},     {stateDecrement, stencilDecrement},
    {stateSetOne, stencilSetOne},           {stateEqualZero, stencilEqualZero},
    {stateEqualOne, stencilEqualOne},       {stateAlways, stencilOff},
    {stateNotOne, stencilNotOne},           {stateNotZero, stencilNotZero},
    {stateLessEqualOne, stencilAtLeastOne}, {stateGreaterEqualOne, stencilAtMostOne}};

// ---- The device

// What is queued was meant for the states as they were.
void ChangeDrawStates(RenderDevice& device, const DrawStates& states) {
    if (device.drawStates != states) {
        Flush2DBatch(device);
        device.drawStates = states;
    }
}

template <typename T>
void Change(RenderDevice& device, T& field, T value) {
    if (field != value) {
        Flush2DBatch(device);
        field = value;
    }
}

void SetBlend(RenderDevice& device, DrawStates& states, int value) {
    int& blend2D = device.renderStateCache[cachedBlend2D];
    if (value == blendToggle2D) {
        Change(device, blend2D, blend2D == 1 ? 0 : 1);
    } else if (const int mode = BlendMode(value); mode >= 0) {
        ApplyBlendMode(states, mode);
        device.renderStateCache[cachedBlend] = mode;
    }
}

void SetCull(RenderDevice& device, DrawStates& states, int value) {
    ApplyCull(states.pipeline, value);
    int& cull = device.renderStateCache[cachedCull];
    if (value == cullNone || value == cullForget) {
        cull = -1;
    } else if (value == cullFront || value == cullBack) {
        cull = value == cullBack ? 1 : 0;
    }
}

void SetPass(RenderDevice& device, DrawStates& states, int pass) {
    ApplyPass(states, pass);
    device.renderStateCache[cachedPass] = pass;
    device.renderStateCache[cachedDepthFailCounts] = states.countsDepthFailures ? 1 : 0;
    if (!states.pipeline.blend) {
        device.renderStateCache[cachedBlend] = 0;
    }
}

void SetAlphaTest(RenderDevice& device, int value) {
    if (value == alphaTestOn) {
        Change(device, device.alphaTestEnabled, true);
    } else if (value == alphaTestOff) {
        Change(device, device.alphaTestEnabled, false);
        Change(device, device.alphaReference, 0.0f);
    } else if (value >= 0 && value <= 255) {
        Change(device, device.alphaReference, static_cast<float>(value) * 0.003921569f);
    }
}

// Effects of worlds that only older devices have; others read the entries.
void SetWorldEffects(std::array<int, 256>& cache, int value) {
    constexpr int first = 97, second = 98, third = 99;
    const int low = value & 0x3FF;
    const int high = value & ~0x3FF;
    if (low == 0x48 || low == 0x4B) {
        cache[second] = low == 0x48 ? 1 : 0;
    } else if (low == 0x49 || low == 0x55) {
        cache[first] = low == 0x49 ? 1 : 2;
    } else if (low == 0x4A) {
        cache[first] = 0;
    } else if (high == 0x3C00 || high == 0x1C00 || high == 0xC00) {
        cache[third] = high == 0xC00 ? 2 : 0;
        cache[first] = 0;
    } else if (high == 0x400) {
        cache[third] = 3;
    }
    if (value & 0x4000) {
        cache[third] = 3;
    }
}

void SetTargetSetup(RenderDevice& device, int value) {
    if (value == 0) {
        device.renderTargetsEnabled = false;
    } else if (value == 1 || RenderTargetIndex(value) >= 0) {
        device.renderTargetsEnabled = true;
        device.renderTargetCount = value == 1 ? 1 : RenderTargetIndex(value) + 1;
    }
}

// These draw what is queued even when they change nothing: callers put 2D pictures under what they
// draw next in this way.
bool DrawsQueued(int type, int value) {
    constexpr int types[] = {renderDepth, renderMultiTextureA, renderTarget, renderLighting,
                             renderStencil};
    constexpr int drawQueued = 0x67; // of types 27 and 29
    return std::ranges::find(types, type) != std::end(types) ||
           (type == renderCull && value == cullNone) ||
           ((type == 27 || type == renderTileCopies) && value == drawQueued);
}

// Multi-texture modes: 6 is 0 and 0x60 is 1.
void SetMultiTexture(RenderDevice& device, int& mode, int value) {
    if (value == 6 || value == 0x60) {
        Change(device, mode, value == 6 ? 0 : 1);
    }
}

} // namespace

void SetRenderState(RenderDevice& device, int type, int value) {
    FlushLineBatch(device);
    if (DrawsQueued(type, value)) {
        Flush2DBatch(device);
    }
    std::array<int, 256>& cache = device.renderStateCache;
    DrawStates states = device.drawStates;
    switch (type) {
        case renderDepth:
            ApplyDepth(states.pipeline, value);
            cache[cachedDepth] = value;
            break;
        case renderCull:
            SetCull(device, states, value);
            break;
        case renderMultiTextureA:
            SetMultiTexture(device, device.multiTextureModeA, value);
            break;
        case renderMultiTextureB:
            SetMultiTexture(device, device.multiTextureModeB, value);
            break;
        case renderBlend:
            SetBlend(device, states, value);
            break;
        case renderTargetSetup:
            SetTargetSetup(device, value);
            break;
        case renderTarget:
            if (IsPass(value)) {
                SetPass(device, states, value);
            } else {
                SelectRenderTarget(device, value);
            }
            break;
        case renderLighting:
            if (value == 0 || value == 1) {
                Change(device, device.lightingEnabled, value == 1);
            }
            break;
        case renderDepthBias:
            ApplyDepthBias(states.pipeline, value);
            break;
        case renderStencil:
            ApplyStencil(states, value);
            break;
        case renderSpecular:
            device.specularEnabled = value == 1;
            break;
        case renderEnvironmentStages:
            cache[cachedEnvironmentStages] = value == 0x44 ? 1 : 0;
            break;
        case renderBumpOffset:
            device.bumpTextureOffset = value;
            break;
        case renderDisplaceOffset:
            device.displaceTextureOffset = value;
            break;
        case renderHorizonOffset:
            device.horizonTextureOffset = value;
            break;
        case renderAlphaTest:
            SetAlphaTest(device, value);
            break;
        case renderWorldEffects:
            SetWorldEffects(cache, value);
            break;
        case renderLightmapRotation:
            cache[cachedLightmapRotation] = value >= 1 && value <= 15 ? value : 1;
            break;
        case renderFill:
            if (value == fillWireframe || value == fillSolid) {
                states.pipeline.wireframe = value == fillWireframe;
            }
            break;
        default:
            break;
    }
    for (const CachedValue& each : cachedValues) {
        if (each.type == type && each.value == value) {
            cache[each.slot] = each.stored;
        }
    }
    states.shadowsByDepthFail = cache[cachedShadowVolumes] == 1;
    ChangeDrawStates(device, states);
}

int GetRenderState(const RenderDevice& device, int slot) {
    return device.renderStateCache[slot & 0xFF];
}

void ClearRenderStateCache(RenderDevice& device) {
    device.renderStateCache.fill(renderStateUnset);
}

void ResetDeviceDefaults(RenderDevice& device) {
    for (const CachedValue& each : defaultCache) {
        device.renderStateCache[each.slot] = each.stored;
    }
    device.drawStates = {};
    ApplyDepth(device.drawStates.pipeline, depthOn);
}

void ApplyPassRenderStates(DrawStates& states, const RenderStateBlock& pass) {
    GpuPipelineState& pipeline = states.pipeline;
    const auto code = [&pass](RenderStateSlot slot) { return pass.slots[slot]; };

    if (code(slotZBuffer) == stateTrue) {
        ApplyDepth(pipeline, depthOn);
    }
    if (code(slotZBufferWrite) == stateFalse) {
        ApplyDepth(pipeline, depthNoWrite);
    }
    if (code(slotZBuffer) == stateFalse) {
        ApplyDepth(pipeline, depthOff);
    }
    if (code(slotZBias) >= stateOffset0 && code(slotZBias) <= stateOffset7) {
        ApplyDepthBias(pipeline, code(slotZBias) - stateOffset0);
    }

    if (code(slotBlend) == stateTrue) {
        // Without factors of its own, the pass blends as draws did before.
        SetFactors(pipeline,
                   FindValue(effectFactors, code(slotSrcBlend)).value_or(pipeline.sourceColor),
                   FindValue(effectFactors, code(slotDstBlend)).value_or(pipeline.targetColor),
                   GpuBlendFactor::One, GpuBlendFactor::Zero);
        pipeline.blend = true;
    } else if (code(slotBlend) == stateFalse) {
        pipeline.blend = false;
    }

    if (const auto cull = FindValue(effectCulls, code(slotCull))) {
        ApplyCull(pipeline, *cull);
    }
    if (const auto setup = FindValue(effectPasses, code(slotRenderTarget))) {
        ApplyPass(states, *setup);
    } else if (code(slotRenderTarget) == stateTwoSided) {
        ApplyShadowVolumeStates(states);
    }
    if (const auto stencil = FindValue(effectStencils, code(slotStencil))) {
        ApplyStencil(states, *stencil);
    }
}

void ApplyShadowVolumeStates(DrawStates& states) {
    GpuPipelineState& pipeline = states.pipeline;
    pipeline.depthTest = true;
    pipeline.depthWrite = false;
    pipeline.depthCompare = GpuCompare::LessOrEqual;
    pipeline.stencilTest = true;
    pipeline.stencilFront = pipeline.stencilBack = {};
    GpuStencilFace& front = pipeline.stencilFront;
    GpuStencilFace& back = pipeline.stencilBack;
    (states.shadowsByDepthFail ? front.depthFail : front.pass) =
        GpuStencilOperation::IncrementWrapped;
    (states.shadowsByDepthFail ? back.depthFail : back.pass) =
        GpuStencilOperation::DecrementWrapped;
    pipeline.colorWriteMask = 0;
    pipeline.cull = GpuCull::None;
}

void ApplyBlendMode(DrawStates& states, int mode) {
    using enum GpuBlendFactor;
    constexpr std::array<GpuBlendFactor, 4> factors[] = {
        {One, Zero, One, Zero},
        {SourceAlpha, InverseSourceAlpha, SourceAlpha, InverseSourceAlpha},
        {SourceAlpha, One, SourceAlpha, One},
        {TargetColor, Zero, TargetAlpha, Zero},
        {InverseSourceAlpha, SourceAlpha, InverseSourceAlpha, SourceAlpha},
        {One, One, One, One}};
    if (mode >= 0 && mode < static_cast<int>(std::size(factors))) {
        const auto& [sourceColor, targetColor, sourceAlpha, targetAlpha] = factors[mode];
        SetFactors(states.pipeline, sourceColor, targetColor, sourceAlpha, targetAlpha);
        states.pipeline.blend = mode != 0;
    }
}
