#include "editor/viewport/smooth_lines.h"

#include <algorithm>
#include <cassert>
#include <numbers>

#include "editor/state/editor_program.h"
#include "editor/viewport/editor_buffers.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"

namespace {

// As effects/editor/smooth_lines.txt reads it.
struct LineCorner {
    Vec3 place;
    uint32_t colour = 0;
    Vec3 otherEnd;
    float side = 0; // of the way to the other end: 1 or -1
    float width = 0;
    float end = 0; // 1 at the start and -1 at the end, which sees the sides the other way round
};
constexpr int lineFlags = bufferPosition | bufferColor | bufferMap | bufferVectors;

// The program's share.
struct LineDrawing {
    std::shared_ptr<VertexBuffer> effect;
};

std::shared_ptr<VertexBuffer> FillLines(RenderDevice& device, std::span<const SmoothLine> lines,
                                        int flags) {
    const int count = static_cast<int>(lines.size());
    std::shared_ptr<VertexBuffer> buffer =
        count > 0 ? MakeEditorBuffer(device, flags, 4 * count, 2 * count) : nullptr;
    if (buffer == nullptr) {
        return nullptr;
    }
    assert(buffer->format.stride == sizeof(LineCorner));
    VertexBufferLock(*buffer);
    VertexBufferCreateIndexResource(*buffer);
    auto* corner = reinterpret_cast<LineCorner*>(buffer->mappedVertices);
    for (int i = 0; i < count; i++) {
        const auto& [from, to, style] = lines[i];
        const uint32_t colour =
            PackVertexColor(style.colour.x, style.colour.y, style.colour.z, style.alpha);
        *corner++ = {from, colour, to, 1, style.width, 1};
        *corner++ = {from, colour, to, -1, style.width, 1};
        *corner++ = {to, colour, from, 1, style.width, -1};
        *corner++ = {to, colour, from, -1, style.width, -1};
        VertexBufferSetTriangle(*buffer, 2 * i, 4 * i, 4 * i + 1, 4 * i + 2);
        VertexBufferSetTriangle(*buffer, 2 * i + 1, 4 * i, 4 * i + 2, 4 * i + 3);
    }
    VertexBufferUnlock(*buffer);
    VertexBufferUnlockIndices(*buffer);
    return buffer;
}

struct LineDraw {
    Mat4 model;
    float pull = 0; // taken off the depth before it is divided by the distance
    LineStyle style;
    LineDepth depth = LineDepth::Tested;
};

void Draw(EditorProgram& program, VertexBuffer& lines, const LineDraw& draw) {
    RenderDevice& device = program.device;
    std::shared_ptr<VertexBuffer>& effect = program.shares.Get<LineDrawing>().effect;
    EnsureEditorEffect(device, effect, "smooth_lines");
    Flush2DBatch(device);

    const Vec3& tint = draw.style.colour;
    SetEffectMatrix(effect.get(), "MODEL", draw.model);
    SetEffectVector4(effect.get(), "TINT", {tint.x, tint.y, tint.z, draw.style.alpha});
    SetEffectVector4(effect.get(), "SCREEN",
                     {device.activeViewport.width / 2, device.activeViewport.height / 2,
                      program.layout.pixelsPerPoint * draw.style.width, draw.pull});
    DrawStates states = device.drawStates;
    states.pipeline.depthTest = draw.depth == LineDepth::Tested;
    states.pipeline.depthWrite = states.pipeline.wireframe = false;
    states.pipeline.cull = GpuCull::None;
    DrawVertexBuffer(device, &lines, effect.get(), states);
}

} // namespace

void DrawSceneLines(EditorProgram& program, std::span<const SmoothLine> lines, LineDepth depth) {
    RenderDevice& device = program.device;
    const Mat4 world = device.worldMatrix;
    // Lines with map coordinates are counted from the first one, as their effect has only floats.
    Lines near;
    if (!lines.empty() && HasMapCoordinates(lines.front().from)) {
        const Vec3 start = lines.front().from;
        near.assign(lines.begin(), lines.end());
        for (SmoothLine& line : near) {
            line.from -= start;
            line.to -= start;
        }
        lines = near;
        Mat4 place;
        Mat4TranslateVec(place, start);
        Mat4PostMultiply(place, world);
        SetWorldMatrix(device, place);
    }
    if (const auto buffer = FillLines(device, lines, lineFlags | bufferEveryFrame)) {
        DrawLineBuffer(program, *buffer, {}, depth);
    }
    SetWorldMatrix(device, world);
}

void DrawScreenLines(EditorProgram& program, std::span<const SmoothLine> lines, LineDepth depth) {
    if (const auto buffer = FillLines(program.device, lines, lineFlags | bufferEveryFrame)) {
        const GpuViewport& viewport = program.device.activeViewport;
        Mat4 model;
        Mat4Scale(model, 2 / viewport.width, -2 / viewport.height, 1);
        Mat4Translate(model, -1 - 2 * viewport.x / viewport.width,
                      1 + 2 * viewport.y / viewport.height, 0);
        Draw(program, *buffer, {.model = model, .depth = depth});
    }
}

std::shared_ptr<VertexBuffer> MakeLineBuffer(RenderDevice& device,
                                             std::span<const SmoothLine> lines) {
    return FillLines(device, lines, lineFlags | bufferStatic);
}

void DrawLineBuffer(EditorProgram& program, VertexBuffer& lines, const LineStyle& style,
                    LineDepth depth) {
    constexpr float nearerBy = 0.004f; // of their distance from the eye
    RenderDevice& device = program.device;
    const Mat4 model = PlaceInPicture(device, device.effectWorld);
    Draw(program, lines, {model, device.nearPlane * nearerBy, style, depth});
}

void AddCircle(Lines& lines, const Vec3& centre, float radius, int pieces, const LineStyle& style) {
    const auto point = [&](int i) {
        const float angle =
            2 * std::numbers::pi_v<float> * static_cast<float>(i) / static_cast<float>(pieces);
        return centre + Vec3{std::cos(angle), std::sin(angle), 0} * radius;
    };
    for (int i = 0; i < pieces; i++) {
        lines.push_back({point(i), point(i + 1), style});
    }
}

Lines Outlined(const Lines& lines) {
    Lines both = lines;
    for (SmoothLine& line : both) {
        line.style.colour *= 0.5f;
        line.style.width += 2;
    }
    both.insert(both.end(), lines.begin(), lines.end());
    return both;
}
