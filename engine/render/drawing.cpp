#include "engine/render/drawing.h"

#include <algorithm>

#include "engine/render/automatic_effects.h"
#include "engine/render/quad_states.h"
#include "engine/render/render_device.h"
#include "engine/shader/effect_state.h"
#include "platform/shaders/hlsl.h"

namespace {

// ---- Data for the GPU

GpuSlice UploadArray(RenderDevice& device, UploadedArray& array, std::span<const std::byte> data,
                     bool everyFrame) {
    const bool isThere =
        !everyFrame || (array.part == device.partNumber && array.slice.size >= data.size());
    if (!array.changed && isThere) {
        return array.slice;
    }
    GpuDevice& gpu = *device.gpu;
    if (everyFrame) {
        array.slice = gpu.PushData(data);
    } else if (array.buffer != nullptr && array.buffer->size == data.size()) {
        if (!gpu.UpdateBuffer(*array.buffer, 0, data)) {
            return {};
        }
    } else {
        array.buffer = gpu.CreateBuffer(data);
        array.slice = {array.buffer.get(), 0, static_cast<uint32_t>(data.size())};
    }
    array.part = device.partNumber;
    array.changed = array.slice.buffer == nullptr && !data.empty(); // no memory: try again
    return array.slice;
}

GpuSlice UploadVertices(RenderDevice& device, VertexBuffer& buffer, int key) {
    const bool isKey = key >= 0 && static_cast<size_t>(key) < buffer.keys.size();
    UploadedArray& array = isKey ? buffer.keys[key].uploaded : buffer.uploadedVertices;
    const std::span<const std::byte> all =
        isKey ? buffer.keys[key].vertices : buffer.retainedVertices;
    const bool everyFrame = buffer.flags & bufferEveryFrame;
    const size_t drawn =
        static_cast<size_t>(std::clamp(buffer.drawVertexCount, 0, buffer.vertexCount)) *
        buffer.format.stride;
    return UploadArray(device, array, everyFrame ? all.first(drawn) : all, everyFrame);
}

// Morphing buffers have a second stream.
void UploadGeometry(RenderDevice& device, VertexBuffer& buffer, GpuDraw& draw) {
    if (!(buffer.flags & bufferMorph)) {
        draw.vertices[0] = UploadVertices(device, buffer, -1);
    } else if (buffer.flags & bufferObjectKeys) {
        draw.vertices[0] = UploadVertices(device, buffer, buffer.firstMorphKey);
        draw.vertices[1] = UploadVertices(device, buffer, buffer.secondMorphKey);
    } else {
        draw.vertices[0] = UploadVertices(device, buffer, -1);
        draw.vertices[1] = UploadVertices(device, buffer, 0);
    }
    if (!device.batch2D.flushingLines) {
        draw.indices = UploadArray(device, buffer.uploadedIndices,
                                   std::as_bytes(std::span(buffer.retainedIndices)), false);
    }
}

// ---- Pipelines

void AddElement(GpuPipelineState& state, std::string_view semantic, GpuVertexFormat format,
                int offset, int stream = 0) {
    if (offset >= 0) {
        state.vertexElements.push_back({VertexSemanticLocation(semantic), format, stream, offset});
    }
}

void DescribeVertices(GpuPipelineState& state, const VertexFormat& format, bool morph) {
    state.vertexStrides = {format.stride, morph ? format.stride : 0};
    AddElement(state, "POSITION0", GpuVertexFormat::Float3, 0);
    AddElement(state, "BLENDWEIGHT0", GpuVertexFormat::Float4, format.bones);
    AddElement(state, "NORMAL0", GpuVertexFormat::Float3, format.normal);
    AddElement(state, "COLOR0", GpuVertexFormat::Color, format.color);
    if (morph) {
        AddElement(state, "TEXCOORD0", GpuVertexFormat::Float2, format.maps[0]);
        AddElement(state, "POSITION1", GpuVertexFormat::Float3, 0, 1);
        AddElement(state, "NORMAL1", GpuVertexFormat::Float3, format.normal, 1);
        AddElement(state, "TEXCOORD1", GpuVertexFormat::Float2, format.maps[0], 1);
        return;
    }
    constexpr std::string_view maps[] = {"TEXCOORD0", "TEXCOORD1", "TEXCOORD2", "TEXCOORD3"};
    for (size_t i = 0; i < format.maps.size(); i++) {
        AddElement(state, maps[i], GpuVertexFormat::Float2, format.maps[i]);
    }
}

// Applies the pass's render states and returns the pipeline that fits; null: the driver refuses it.
const GpuPipeline* FindPassPipeline(RenderDevice& device, EffectObject& effect, size_t pass,
                                    const VertexBuffer& buffer, DrawStates& states) {
    EffectPassProgram& program = effect.passes[pass];
    FoundPipeline& last = program.last;
    const bool morph = buffer.flags & bufferMorph;
    const GpuTopology topology =
        device.batch2D.flushingLines ? GpuTopology::Lines : GpuTopology::Triangles;
    if (last.pipeline == nullptr || last.vertexFormat != buffer.format.code ||
        last.morph != morph || last.topology != topology || last.given != states) {
        last = {nullptr, states, states, buffer.format.code, morph, topology};
        ApplyPassRenderStates(last.result, effect.compilerState->passes[pass].renderStates);
        GpuPipelineState state = last.result.pipeline;
        state.vertexShader = program.vertexShader.get();
        state.pixelShader = program.pixelShader.get();
        state.topology = topology;
        DescribeVertices(state, buffer.format, morph);
        last.pipeline = device.gpu->FindPipeline(state);
    }
    states = last.result;
    return last.pipeline;
}

// ---- Drawing

struct EffectDraw {
    RenderDevice& device;
    VertexBuffer& buffer;
    VertexBuffer& effectBuffer;
    GpuDraw draw;
};

void DrawPasses(EffectDraw& drawing, DrawStates states) {
    RenderDevice& device = drawing.device;
    EffectObject& effect = *drawing.effectBuffer.effect;
    GpuDraw& draw = drawing.draw;
    CommitEffectConstants(effect, *device.gpu, device.partNumber);
    draw.vertex = effect.vertex.input;
    draw.pixel = effect.pixel.input;
    const auto [bias, colors] =
        std::pair(states.pipeline.depthBiasSlope, states.pipeline.colorWriteMask);
    for (size_t pass = 0; pass < effect.passes.size(); pass++) {
        // A pass goes on with the states of the one before, apart from these.
        states.pipeline.depthBiasSlope = bias;
        states.pipeline.colorWriteMask = colors;
        draw.pipeline = FindPassPipeline(device, effect, pass, drawing.buffer, states);
        draw.stencilReference = states.stencilReference;
        device.gpu->Draw(draw);
    }
}

bool IsRangeDrawn(const RenderDevice& device, const DrawRange& range) {
    return range.rangeId == device.selection.currentRangeId;
}

// A range without texture hides the whole buffer.
bool HasDrawnRange(const RenderDevice& device, const VertexBuffer& buffer) {
    return std::ranges::all_of(buffer.drawRanges,
                               [](const DrawRange& range) { return range.texture >= 0; }) &&
           std::ranges::any_of(buffer.drawRanges, [&device](const DrawRange& range) {
               return IsRangeDrawn(device, range);
           });
}

// The blend groups that are drawn: 0 opaque, 1 alpha-blended, 2 added.
struct GroupSpan {
    int first;
    int last;
    bool withoutGlass = false; // light shines through it, so it throws no shadows
};

GroupSpan DrawnGroups(const RenderDevice& device, const VertexBuffer& buffer) {
    constexpr GroupSpan spans[] = {{0, 0}, {0, 2}, {1, 2}, {0, 2, true}};
    const int choice = GetRenderState(device, cachedBlendGroups);
    return spans[buffer.hasTransparentRanges ? std::clamp(choice, 0, 3) : 0];
}

// Groups blend in their own way, unless the caller adds light, mixes in another way or only wants
// to mark the stencil.
DrawStates StatesOfGroup(const RenderDevice& device, DrawStates states, int group) {
    const GpuPipelineState& pipeline = states.pipeline;
    const bool isUnseen = pipeline.blend && pipeline.sourceColor == GpuBlendFactor::Zero &&
                          pipeline.targetColor == GpuBlendFactor::One;
    if (GetRenderState(device, cachedBlend) <= 2 && !isUnseen) {
        ApplyBlendMode(states, group); // the groups' numbers are those of their modes
    }
    return states;
}

// Null: the range has none, or is opaque whatever its texture is.
const TextureOpacity* OpacityOf(const RenderDevice& device, const DrawRange& range) {
    const TextureSlot* texture =
        range.blendGroup == 0
            ? nullptr
            : GetTextureSlot(*device.textures, device.textureBase + range.texture);
    return texture != nullptr ? texture->opacity.get() : nullptr;
}

bool IsGlass(const RenderDevice& device, const DrawRange& range) {
    const TextureOpacity* opacity = OpacityOf(device, range);
    return opacity != nullptr && opacity->isGlass;
}

bool IsWindow(const RenderDevice& device, const DrawRange& range) {
    const TextureOpacity* opacity = OpacityOf(device, range);
    return opacity != nullptr && opacity->hasPanes && !opacity->isGlass;
}

// Whether a draw with this value of cachedClearGlass leaves the range to another one.
bool IsOfOtherStep(const RenderDevice& device, const DrawRange& range, int clearGlass) {
    return clearGlass >= glassWithoutWindows &&
           IsWindow(device, range) != (clearGlass >= windowFrames);
}

void DrawRanges(EffectDraw& drawing, const DrawStates& states, bool isAutomatic) {
    const auto [first, last, withoutGlass] = DrawnGroups(drawing.device, drawing.buffer);
    const RangeBinding binding = RangeBindingOf(drawing.buffer, isAutomatic);
    const int clearGlass = GetRenderState(drawing.device, cachedClearGlass);
    for (int group = first; group <= last; group++) {
        const DrawStates groupStates = StatesOfGroup(drawing.device, states, group);
        for (const DrawRange& range : drawing.buffer.drawRanges) {
            if (range.blendGroup != group || !IsRangeDrawn(drawing.device, range) ||
                range.indexEnd <= range.indexStart || range.indexStart < 0 ||
                IsOfOtherStep(drawing.device, range, clearGlass)) {
                continue;
            }
            const bool isClear = clearGlass >= glassIsClear && IsGlass(drawing.device, range);
            if ((withoutGlass && isClear) ||
                !BindRangeTextures(drawing.device, drawing.buffer, drawing.effectBuffer, binding,
                                   range)) {
                continue;
            }
            drawing.draw.first = static_cast<uint32_t>(range.indexStart);
            drawing.draw.count = static_cast<uint32_t>(range.indexEnd - range.indexStart);
            DrawStates rangeStates = groupStates;
            if (isClear || clearGlass == windowPanes) {
                rangeStates.pipeline.depthWrite = false;
            }
            if (clearGlass == windowPanes) {
                rangeStates.pipeline.depthCompare = GpuCompare::Less;
            }
            DrawPasses(drawing, rangeStates);
        }
    }
}

void CountDraw(FrameStatistics& statistics, const VertexBuffer& buffer) {
    statistics.vertices += buffer.drawVertexCount;
    statistics.trianglesDrawn += buffer.drawIndexCount / 3;
    statistics.trianglesAllocated += buffer.indexCount / 3;
    statistics.draws++;
}

} // namespace

bool IsBufferOfGlass(const RenderDevice& device, const VertexBuffer& buffer) {
    return !buffer.drawRanges.empty() &&
           std::ranges::all_of(buffer.drawRanges, [&device](const DrawRange& range) {
               return IsGlass(device, range);
           });
}

bool HasWindows(const RenderDevice& device, const VertexBuffer& buffer) {
    return buffer.hasTransparentRanges &&
           std::ranges::any_of(buffer.drawRanges, [&device](const DrawRange& range) {
               return IsWindow(device, range);
           });
}

bool IsSeenThrough(const RenderDevice& device, const VertexBuffer& buffer) {
    return buffer.hasTransparentRanges &&
           std::ranges::any_of(buffer.drawRanges, [&device](const DrawRange& range) {
               const TextureOpacity* opacity = OpacityOf(device, range);
               return opacity != nullptr && opacity->isSeenThrough;
           });
}

void DrawVertexBuffer(RenderDevice& device) {
    FinishScopedQuads(device); // they lie below
    VertexBuffer* buffer = device.selection.currentVertexBuffer;
    if (!device.batch2D.output2DEnabled || buffer == nullptr || device.gpu == nullptr ||
        (buffer->drawFilterOn && !HasDrawnRange(device, *buffer))) {
        return;
    }
    CountDraw(device.statistics, *buffer);
    if (++device.drawsInFrame > device.drawsToNextPart) {
        device.status = device.gpu->EndFrame(); // waits for the part before the last one
        device.partNumber++;
        device.drawsToNextPart = device.drawsInFrame + nextPartDraws;
    }
    GpuTarget* target = CurrentTarget(device);
    if (target == nullptr || (!device.renderTargetsEnabled && !IsTargetScreen(device))) {
        return;
    }

    // The effect: the current one, the buffer's own, or one of the device's.
    AutomaticEffect automatic;
    VertexBuffer* effectBuffer = device.selection.currentEffectBuffer;
    if (effectBuffer == nullptr) {
        effectBuffer = buffer;
        if (buffer->effect == nullptr && !device.batch2D.flushingLines) {
            automatic = ChooseAutomaticEffect(device, *buffer);
            effectBuffer = automatic.effect;
        }
    }
    if (effectBuffer == nullptr || effectBuffer->effect == nullptr) {
        return;
    }

    EffectDraw drawing{device, *buffer, *effectBuffer, {}};
    drawing.draw.target = target;
    drawing.draw.viewport = device.activeViewport;
    drawing.draw.scissor = device.activeScissor;
    UploadGeometry(device, *buffer, drawing.draw);
    DrawStates states = device.drawStates;
    if (automatic.isShadowVolume) {
        ApplyShadowVolumeStates(states);
    }
    if (buffer->drawFilterOn) {
        DrawRanges(drawing, states, automatic.effect != nullptr);
    } else {
        drawing.draw.count = static_cast<uint32_t>(std::max(
            device.batch2D.flushingLines ? buffer->drawVertexCount : buffer->drawIndexCount, 0));
        DrawPasses(drawing, states);
    }
}

void DrawVertexBuffer(RenderDevice& device, VertexBuffer* buffer, VertexBuffer* effect,
                      const DrawStates& states) {
    const ScopedValue keepStates(device.drawStates, states);
    const ScopedValue keepBuffer(device.selection.currentVertexBuffer, buffer);
    const ScopedValue keepEffect(device.selection.currentEffectBuffer, effect);
    DrawVertexBuffer(device);
}
