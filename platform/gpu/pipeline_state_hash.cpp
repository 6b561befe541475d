#include "platform/gpu/pipeline_state_hash.h"

#include <bit>

size_t PipelineStateHash::operator()(const GpuPipelineState& state) const {
    uint64_t hash = 0;
    const auto add = [&hash](auto... values) {
        ((hash = std::rotl((hash ^ static_cast<uint64_t>(values)) * 0x9E3779B97F4A7C15, 29)), ...);
    };
    const auto addFace = [&add](const GpuStencilFace& face) {
        add(face.fail, face.depthFail, face.pass, face.compare);
    };
    add(std::bit_cast<uintptr_t>(state.vertexShader), std::bit_cast<uintptr_t>(state.pixelShader));
    for (const GpuVertexElement& element : state.vertexElements) {
        add(element.location, element.format, element.stream, element.offset);
    }
    add(state.vertexStrides[0], state.vertexStrides[1], state.topology, state.cull,
        state.wireframe);
    add(state.blend, state.sourceColor, state.targetColor, state.sourceAlpha, state.targetAlpha,
        state.colorWriteMask);
    // Adding 0 makes one value of 0 and -0, which are equal.
    add(state.depthTest, state.depthWrite, state.depthCompare,
        std::bit_cast<uint32_t>(state.depthBias + 0.0f),
        std::bit_cast<uint32_t>(state.depthBiasSlope + 0.0f));
    add(state.stencilTest, state.stencilReadMask, state.stencilWriteMask);
    addFace(state.stencilFront);
    addFace(state.stencilBack);
    return hash;
}
