#include <gtest/gtest.h>

#include "engine/render/render_device.h"

namespace {

// The device's states after this one call.
DrawStates After(int type, int value) {
    RenderDevice device;
    SetRenderState(device, type, value);
    return device.drawStates;
}

GpuStencilFace Front(int value) {
    return After(renderStencil, value).pipeline.stencilFront;
}

} // namespace

TEST(RenderStates, CacheIsReadBackBySlot) {
    struct Case {
        int type;
        int value;
        int slot;
        int expected;
    };
    const Case cases[] = {{renderDepth, 0x101, 81, 0x101},
                          {renderCull, 0, 80, -1},
                          {renderCull, 4, 80, 0},
                          {renderCull, 5, 80, 1},
                          {renderCull, 1, 80, -1},
                          {renderBlend, 0x12, 78, 2},
                          {renderBlend, 0x68, 78, 5},
                          {renderBlend, 0x6A, 105, 1},
                          {renderTarget, 50040, 74, 50040},
                          {renderTarget, 99, 74, screenTargetId}, // no target
                          {renderTarget, 0x22, 104, 0x22},
                          {renderTarget, 0x22, 85, 1},
                          {renderProjections, 0x42, 69, 0},
                          {renderWorldEffects, 0x48, 98, 1},
                          {renderWorldEffects, 0xC00, 99, 2},
                          {renderLightmapRotation, 15, 66, 15},
                          {renderLightmapRotation, 16, 66, 1},
                          {renderShadowVolumes, 0x4D, 70, 2},
                          {renderShadowVolumes, 0, 256 + 70, 0},
                          {999, 1, 200, renderStateUnset}};
    for (const Case& c : cases) {
        RenderDevice device;
        SetRenderState(device, c.type, c.value);
        EXPECT_EQ(GetRenderState(device, c.slot), c.expected) << c.type << ' ' << c.value;
    }
}

TEST(RenderStates, ValuesChangeThePipeline) {
    EXPECT_FALSE(After(renderDepth, 0x109).pipeline.depthTest);
    EXPECT_FALSE(After(renderDepth, depthNoWrite).pipeline.depthWrite);
    EXPECT_TRUE(After(renderDepth, depthNoWrite).pipeline.depthTest);
    EXPECT_EQ(After(renderDepth, depthGreater).pipeline.depthCompare, GpuCompare::Greater);
    EXPECT_NEAR(After(renderDepthBias, 3).pipeline.depthBiasSlope, -0.9, 1e-6);
    EXPECT_TRUE(After(renderFill, fillWireframe).pipeline.wireframe);
    EXPECT_EQ(After(renderStencil, 1500).stencilReference, 500 & 0xFF);
    EXPECT_EQ(After(renderStencil, 2007).stencilReference, 7);
    EXPECT_EQ(Front(2007).compare, GpuCompare::Equal);
    EXPECT_EQ(Front(stencilIncrement).pass, GpuStencilOperation::IncrementWrapped);
    EXPECT_EQ(Front(stencilIncrement).depthFail, GpuStencilOperation::Keep);
    EXPECT_EQ(Front(stencilAtLeastOne).compare, GpuCompare::LessOrEqual);

    RenderDevice device; // a pass that counts depth failures
    SetRenderState(device, renderTarget, passStencilDepthFail);
    SetRenderState(device, renderStencil, stencilDecrementClamped);
    EXPECT_EQ(device.drawStates.pipeline.stencilFront.depthFail,
              GpuStencilOperation::DecrementClamped);
    SetRenderState(device, renderAlphaTest, alphaTestOn);
    SetRenderState(device, renderAlphaTest, 128);
    EXPECT_TRUE(device.alphaTestEnabled);
    EXPECT_NEAR(device.alphaReference, 0.50196, 1e-5);
    SetRenderState(device, renderAlphaTest, 257); // means nothing
    EXPECT_NEAR(device.alphaReference, 0.50196, 1e-5);
    SetRenderState(device, renderTargetSetup, 50058);
    EXPECT_EQ(device.renderTargetCount, 21);
}
