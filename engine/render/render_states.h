#pragma once

// How the device draws: depth, culling, blending, stencil and the like. Callers set states by type
// and value; they hold for all draws until they are set again. An effect's pass can set some for
// itself alone.
//
//     SetRenderState(device, renderBlend, blendAlpha);
//
// Scripts pass the numbers, so these stay as they are.

#include <cstdint>

#include "platform/gpu/gpu.h"

struct RenderDevice;
struct RenderStateBlock; // engine/shader

// What SetRenderState changes. Types without a name have no effect, or only keep their value.
enum RenderStateType : int {
    renderDepth = 1,
    renderCull = 4,
    renderMultiTextureA = 5, // with B, which of the multi-texture effects is drawn
    renderBlend = 6,
    renderNewTextures = 7,
    renderTargetSetup = 8, // before the device is created: how many targets, see below
    renderTarget = 9,      // a RenderTargetId, or a pass
    renderLighting = 10,   // 1 or 0: without it, lit buffers without an effect are not drawn
    renderDepthBias = 11,  // 0 to 7 steps towards the eye
    renderStencil = 12,
    renderMultiTextureB = 14,
    renderSpecular = 15, // 1: lit buffers shine
    renderEnvironmentMap = 16,
    renderProjections = 17,
    renderBlendGroups = 18,
    renderEnvironmentStages = 19, // 0x44: environment maps take their textures from the stages
    renderBumpOffset = 20,        // added to a texture's number to find its bump map
    renderAlphaTest = 21,
    renderVertexProcessing = 22,
    renderWorldEffects = 23,
    renderShadowVolumes = 24,
    renderDisplaceOffset = 25,
    renderHorizonOffset = 26,
    renderPresentInterval = 28,
    renderTileCopies = 29,
    renderLightmapRotation = 35, // 1 to 15 pages that lightmap tiles are spread over
    renderMipmapFilter = 36,
    renderFill = 37
};

enum DepthValue : int {
    depthOff = 0,
    depthOn = 1,
    depthNoWrite = 0x11,
    depthLess = 0x100,
    depthGreater = 0x101,
    depthAlways = 0x102,
    depthLessOrEqual = 0x103,
    depthGreaterOrEqual = 0x104,
    depthEqual = 0x105,
    depthNotEqual = 0x106,
    depthOnToo = 0x108, // what older callers pass
    depthOffToo = 0x109,
    depthLessOrEqualToo = 0x10A
};

enum CullValue : int { cullNone = 0, cullForget = 1, cullFront = 4, cullBack = 5 };

enum BlendValue : int {
    blendOff = 0,
    blendAlpha = 1,
    blendAlphaAdd = 0x12, // source times its alpha, added
    blendMultiply = 0x3E,
    blendInverseAlpha = 0x47,
    blendAdd = 0x68,
    blendToggle2D = 0x6A // 2D quads with or without their alpha
};

// Whether all new textures get smaller versions, or only those whose flags ask for them.
enum NewTexturesValue : int { withMipmaps = 0xF, withoutMipmaps = 0x10 };

// How shadow volumes are counted: right everywhere, but for the last one where the eye stands in a
// shadow.
enum ShadowVolumeValue : int {
    shadowVolumesCapped = 0x58, // with a cap before the eye
    shadowVolumesDepthFail = 0x4C,
    shadowVolumesPlain = 0x4D
};

// Whether projected light and shadows are drawn at once, or kept in their buffer.
enum ProjectionsValue : int { projectionsDrawn = 0x41, projectionsKept = 0x42 };

enum AlphaTestValue : int { alphaTestOn = 0x108, alphaTestOff = 0x109 }; // 0 to 255: the reference

enum FillValue : int { fillWireframe = 0x14D, fillSolid = 0x14E };

// Passes of renderTarget.
enum PassValue : int {
    passStencil = 0x13,
    passRender = 0x14,
    passBoth = 0x15,
    passStencilDepthFail = 0x22,
    passDepthOnly = 0x23,
    passStencilAndDepth = 0x46
};

// Values from 1000 on mark all pixels with the value less 1000; from 2001 on they draw only where
// the stencil holds the value less 2000.
enum StencilValue : int {
    stencilIncrement = 0x16,
    stencilDecrement = 0x17,
    stencilSetOne = 0x18,
    stencilEqualZero = 0x19,
    stencilEqualOne = 0x1A,
    stencilNotOne = 0x1C,
    stencilNotZero = 0x1D,
    stencilAtLeastOne = 0x1E,
    stencilAtMostOne = 0x1F,
    stencilIncrementClamped = 0x20,
    stencilDecrementClamped = 0x21,
    stencilSetZero = 0x4E,
    stencilClearNotZero = 0x59,
    stencilReplaceNotZero = 0x5A,
    stencilReplaceEqualZero = 0x5B,
    stencilOff = 0x102,
    stencilMark = 1000,
    stencilDrawMarked = 2000
};

// Entries of the cache that others read with GetRenderState.
enum CachedState : int {
    cachedLightmapRotation = 66,
    cachedMaximumTextureSize = 68,
    cachedProjections = 69,    // 0: projected light and shadows are kept, not drawn at once
    cachedShadowVolumes = 70,  // 0: with a cap before the eye, 1: by depth failures, 2: plainly
    cachedTarget = 74,         // RenderTargetId
    cachedEnvironmentMap = 75, // 0 or 1
    cachedSquareTargets = 77,  // 0: projections into render targets have an aspect of 1
    cachedBlend = 78,          // 0 off, 1 alpha, 2 added alpha, 3 multiply, 4 inverse alpha, 5 add
    cachedCull = 80,           // 1 back, 0 front, -1 none
    cachedDepth = 81,
    cachedDepthFailCounts = 85,
    cachedTileCopies = 86,
    cachedNewMipmaps = 88,
    cachedNewClamped = 89,
    cachedBumpAnimation = 98,
    cachedBlendGroups = 100, // 0: only opaque ranges, 1 all, 2 the others
    cachedEnvironmentStages = 101,
    cachedPass = 104, // PassValue
    cachedBlend2D = 105
};

constexpr int renderStateUnset = -666;

// All that a draw's pipeline depends on beside its shaders and vertices.
struct DrawStates {
    GpuPipelineState pipeline; // without shaders and vertex format
    uint8_t stencilReference = 0;
    bool countsDepthFailures = false; // the stencil counts where the depth test fails, too
    bool shadowsByDepthFail = false;  // shadow volumes do

    bool operator==(const DrawStates&) const = default;
};

void SetRenderState(RenderDevice& device, int type, int value);
// An entry of the cache, or renderStateUnset.
int GetRenderState(const RenderDevice& device, int slot);
void ClearRenderStateCache(RenderDevice& device);
void ResetDeviceDefaults(RenderDevice& device);

// What an effect's pass says about blending, depth, culling and stencil; the rest stays.
void ApplyPassRenderStates(DrawStates& states, const RenderStateBlock& pass);
// Counts the faces of a shadow volume in the stencil, unseen.
void ApplyShadowVolumeStates(DrawStates& states);
// One of the blend modes of cachedBlend.
void ApplyBlendMode(DrawStates& states, int mode);
