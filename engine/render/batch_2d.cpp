#include "engine/render/batch_2d.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <optional>
#include <utility>

#include "engine/mesh/object3d.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/quad_states.h"
#include "engine/render/render_device.h"
#include "platform/gpu/picture_levels.h"

namespace {

constexpr float flatDepth = 0.5f;
constexpr float lineDepth = 0.1f;
constexpr int maximumGlowSteps = 4096; // each reads four pixels for every pixel drawn

using PackedColor = uint32_t;

// ---- Vertices as the buffers hold them

struct ColoredVertex {
    Vec3 position;
    PackedColor color;
};

struct TexturedVertex {
    Vec3 position;
    PackedColor color;
    Vec2 map;
};

struct ExtendedVertex {
    TexturedVertex vertex;
    Vec2 map2, map3;
};

// The states that queued quads have brought along.
struct ScopedStates {
    DrawStates drawStates;
    bool alphaTestEnabled = false;
    float alphaReference = 0;

    bool operator==(const ScopedStates&) const = default;
};

// The quads' buffer.
struct QuadBuffer : VertexBuffer {
    std::optional<ScopedStates> states; // of all that are queued; none: the device's
    bool isScopeOpen = false;
};

QuadBuffer* QuadsOf(const RenderDevice& device) {
    return static_cast<QuadBuffer*>(device.batch2D.quadBatch.get());
}

constexpr int coloredFlags = bufferPosition | bufferColor | bufferEveryFrame;
constexpr int texturedFlags = coloredFlags | bufferMap;
constexpr int extendedFlags = texturedFlags | bufferVectors;

template <typename Vertex, size_t count>
void WriteVertices(VertexBuffer& buffer, int first, const std::array<Vertex, count>& vertices) {
    assert(buffer.format.stride == sizeof(Vertex));
    assert(first + count <= static_cast<size_t>(buffer.vertexCount));
    std::copy(vertices.begin(), vertices.end(),
              reinterpret_cast<Vertex*>(buffer.mappedVertices) + first);
}

// Null: no memory.
template <class Buffer = VertexBuffer>
std::shared_ptr<VertexBuffer> MakeBatch(RenderDevice& device, int flags, int vertices, int quads) {
    auto buffer = std::make_shared<Buffer>();
    VertexBufferSetDevice(*buffer, device);
    buffer->flags = flags;
    if (!VertexBufferAllocate(*buffer, vertices, 6 * quads)) {
        return nullptr;
    }
    VertexBufferCreateIndexResource(*buffer);
    for (int i = 0; i < quads; i++) {
        VertexBufferSetTriangle(*buffer, 2 * i, 4 * i, 4 * i + 1, 4 * i + 2);
        VertexBufferSetTriangle(*buffer, 2 * i + 1, 4 * i, 4 * i + 2, 4 * i + 3);
    }
    VertexBufferUnlockIndices(*buffer);
    VertexBufferLock(*buffer);
    return buffer;
}

// ---- Drawing

void DrawBuffer(RenderDevice& device, VertexBuffer& buffer, VertexBuffer& effect) {
    DrawVertexBuffer(device, &buffer, &effect, DrawStates(device.drawStates));
    VertexBufferLock(buffer); // what is written from now on belongs to the next draw
}

// None when there is no such texture, so that nothing shows the picture of the draw before.
void ShowTexture(VertexBuffer& effect, int texture) {
    SetEffectTexture(&effect, "Tex", emptyTextureStage);
    SetEffectTexture(&effect, "Tex", texture);
}

// With the current texture, in pixels of the viewport.
void Prepare2DEffect(const RenderDevice& device, VertexBuffer& effect) {
    ShowTexture(effect, device.selection.textureStages[0]);
    SetEffectFloat(&effect, "ALPHA", device.alphaReference);
    SetEffectMatrix(&effect, "PROJ", device.batch2D.projection2D);
}

void DrawQuads(RenderDevice& device, VertexBuffer& quads, int& count, VertexBuffer& effect) {
    quads.drawVertexCount = 4 * count;
    quads.drawIndexCount = 6 * count;
    device.drawsInFrame += count;
    count = 0;
    Prepare2DEffect(device, effect);
    DrawBuffer(device, quads, effect);
}

VertexBuffer& ChooseQuadEffect(RenderDevice& device) {
    DeviceEffect effect = DeviceEffect::Quads;
    if (device.alphaTestEnabled) {
        effect = DeviceEffect::QuadsAlphaTest;
    } else if (device.selection.textureStages[0] < 0) {
        effect = DeviceEffect::QuadsOfTarget;
    } else if (GetRenderState(device, cachedBlend2D) != 0) {
        effect = DeviceEffect::QuadsBlend;
    }
    return EnsureBuiltinEffect(device, effect);
}

void DrawLines(RenderDevice& device, VertexBuffer& lines, int& count, VertexBuffer& effect) {
    lines.drawVertexCount = std::exchange(count, 0);
    const ScopedValue asLines(device.batch2D.flushingLines, true);
    DrawBuffer(device, lines, effect);
}

// ---- Quads

// From the upper left one on, clockwise.
using Corners = std::array<Vec2, 4>;

struct MapArea {
    float u0, v0, u1, v1;

    operator Corners() const { return {{{u0, v0}, {u1, v0}, {u1, v1}, {u0, v1}}}; }
};

Corners RectangleCorners(float x, float y, float w, float h) {
    return {{{x, y}, {x + w, y}, {x + w, y + h}, {x, y + h}}};
}

Corners RotatedCorners(float cx, float cy, float hw, float hh, float angleDegrees) {
    const float c = std::cos(angleDegrees * degreesToRadians);
    const float s = std::sin(angleDegrees * degreesToRadians);
    Corners corners = RectangleCorners(-hw, -hh, 2 * hw, 2 * hh);
    for (Vec2& corner : corners) {
        corner = {cx + c * corner.x + s * corner.y, cy - s * corner.x + c * corner.y};
    }
    return corners;
}

bool IsOutside(const RenderDevice& device, float x, float y, float w, float h, float slant = 0) {
    const ScreenRect& clip = device.clipRect;
    return x + w < static_cast<float>(clip.left) + slant || y + h < static_cast<float>(clip.top) ||
           x > static_cast<float>(clip.right) || y > static_cast<float>(clip.bottom);
}

// 2D positions count from the middle of the viewport.
Vec2 ViewportCentre(const RenderDevice& device) {
    return {device.viewportMatrix[12], device.viewportMatrix[13]};
}

struct Depths : std::array<float, 4> {
    Depths(float z) : array{z, z, z, z} {}
    Depths(const std::array<float, 4>& ofCorners) : array(ofCorners) {}
};

std::array<TexturedVertex, 4> QuadVertices(const RenderDevice& device, const Corners& corners,
                                           const Depths& z, const Corners& map,
                                           const std::array<PackedColor, 4>& colors) {
    const Vec2 offset = device.batch2D.origin2D - ViewportCentre(device);
    const auto vertex = [&](int i) {
        const Vec2 place = corners[i] + offset;
        return TexturedVertex{{place.x, place.y, z[i]}, colors[i], map[i]};
    };
    return {vertex(0), vertex(1), vertex(2), vertex(3)};
}

std::array<PackedColor, 4> OneColor(float r, float g, float b, float a) {
    const PackedColor color = PackVertexColor(r, g, b, a);
    return {color, color, color, color};
}

bool IsReady(const Batch2D& batch) {
    return batch.output2DEnabled && batch.quadBatch != nullptr;
}

// A batch holds quads of one kind: flat ones lie over everything, the others have a depth.
void AddQuad(RenderDevice& device, const Corners& corners, bool hasDepth, const Depths& z,
             const Corners& map, const std::array<PackedColor, 4>& colors) {
    Batch2D& batch = device.batch2D;
    if (!IsReady(batch)) {
        return;
    }
    if (!QuadsOf(device)->isScopeOpen) {
        FinishScopedQuads(device);
    }
    if (batch.extQuadCount > 0 || batch.quadCount == batchQuadCount ||
        (batch.quadCount > 0 && batch.quadBatchDepth != hasDepth)) {
        Flush2DBatch(device);
    }
    WriteVertices(*batch.quadBatch, 4 * batch.quadCount,
                  QuadVertices(device, corners, z, map, colors));
    batch.quadCount++;
    batch.quadBatchDepth = hasDepth;
}

// Lines that were drawn before lie below the quad.
void AddFlatRectangle(RenderDevice& device, float x, float y, float w, float h, const MapArea& map,
                      const std::array<PackedColor, 4>& colors) {
    if (device.batch2D.output2DEnabled && !IsOutside(device, x, y, w, h)) {
        if (device.batch2D.extQuadCount > 0) {
            Flush2DBatch(device); // these lie below the lines
        }
        if (device.batch2D.lineCount2D > 0 || device.batch2D.lineCount3D > 0) {
            FlushLineBatch(device);
        }
        AddQuad(device, RectangleCorners(x, y, w, h), false, flatDepth, map, colors);
    }
}

// ---- Lines

void AddLine(RenderDevice& device, VertexBuffer* lines, int& count, const Vec3& from,
             const Vec3& to, const PackedColor& color) {
    if (!device.batch2D.output2DEnabled || lines == nullptr) {
        return;
    }
    FinishScopedQuads(device);
    WriteVertices(*lines, count, std::array<ColoredVertex, 2>{{{from, color}, {to, color}}});
    count += 2;
    if (count == batchLineVertices) {
        FlushLineBatch(device);
    }
}

void AddLine2D(RenderDevice& device, const Vec3& from, const Vec3& to, const Vec2& offset,
               const PackedColor& color) {
    const Vec2 move = offset - ViewportCentre(device);
    const Vec3 move3 = {move.x, move.y, 0};
    AddLine(device, device.batch2D.lineBatch2D.get(), device.batch2D.lineCount2D, from + move3,
            to + move3, color);
}

// Turns the ends of a segment in the space of the world matrix into pixels. What lies behind the
// eye is cut off; false: that is all of it.
bool ProjectSegment(const RenderDevice& device, Vec3& from, Vec3& to) {
    // With map coordinates the ends are counted from the first, as floats would lose them.
    const Vec3 start = HasMapCoordinates(from) ? from : Vec3();
    Mat4 world, matrix;
    Mat4TranslateVec(world, start);
    Mat4PostMultiply(world, device.worldMatrix);
    Mat4Multiply(matrix, PlaceInView(device, world), device.projectionMatrix);
    // z holds what x and y have to be divided by: the distance from the eye.
    const auto project = [&matrix, &start](const Vec3& point) {
        const Vec3 p = point - start;
        return Vec3{p.x * matrix[0] + p.y * matrix[4] + p.z * matrix[8] + matrix[12],
                    p.x * matrix[1] + p.y * matrix[5] + p.z * matrix[9] + matrix[13],
                    p.x * matrix[3] + p.y * matrix[7] + p.z * matrix[11] + matrix[15]};
    };
    from = project(from);
    to = project(to);

    constexpr float nearest = 0.001f;
    if (from.z < nearest && to.z < nearest) {
        return false;
    }
    const Vec3 cut = from + (to - from) * ((nearest - from.z) / (to.z - from.z));
    from = from.z < nearest ? cut : from;
    to = to.z < nearest ? cut : to;

    const Mat4& viewport = device.viewportMatrix;
    const auto pixel = [&viewport](const Vec3& p) {
        return Vec3{p.x / p.z * viewport[0] + viewport[12], p.y / p.z * viewport[5] + viewport[13],
                    flatDepth};
    };
    from = pixel(from);
    to = pixel(to);
    return true;
}

// Whether the texture has more pixels than the quad takes up, at least in its farthest part.
bool IsShownSmaller(const RenderDevice& device, const GpuTexture& texture,
                    std::span<const ObjectVertex* const, 4> corners) {
    Mat4 matrix;
    Mat4Multiply(matrix, PlaceInView(device, device.worldMatrix), device.projectionMatrix);
    std::array<Vec2, 4> pixels, texels;
    std::array<float, 4> depths;
    for (size_t i = 0; i < corners.size(); i++) {
        const auto& [x, y, z] = Position(*corners[i]);
        const auto column = [&](int c) {
            return x * matrix[c] + y * matrix[c + 4] + z * matrix[c + 8] + matrix[c + 12];
        };
        depths[i] = column(3);
        if (!(depths[i] > 0)) {
            return true; // it reaches behind the eye
        }
        pixels[i] = {column(0) / depths[i] * device.viewportMatrix[0],
                     column(1) / depths[i] * device.viewportMatrix[5]};
        texels[i] = {corners[i]->u * static_cast<float>(texture.width),
                     corners[i]->v * static_cast<float>(texture.height)};
    }
    for (size_t i = 0; i < corners.size(); i++) {
        const size_t next = (i + 1) % corners.size();
        const Vec2 seen = pixels[next] - pixels[i], shown = texels[next] - texels[i];
        const auto [near, far] = std::minmax(depths[i], depths[next]);
        if (std::hypot(shown.x, shown.y) > std::hypot(seen.x, seen.y) * near / far) {
            return true;
        }
    }
    return false;
}

// ---- Shapes

// Lines that were drawn before lie below the shape. To be called before its effect is set up, which
// may be that of the lines.
bool BeginShape(RenderDevice& device) {
    if (!IsReady(device.batch2D)) {
        return false;
    }
    FinishScopedQuads(device);
    FlushLineBatch(device);
    return true;
}

template <typename Vertex, size_t count>
void DrawShape(RenderDevice& device, VertexBuffer* shape, const std::array<Vertex, count>& vertices,
               VertexBuffer& effect) {
    if (shape != nullptr) {
        WriteVertices(*shape, 0, vertices);
        shape->drawVertexCount = count;
        shape->drawIndexCount = count == 4 ? 6 : 3;
        DrawBuffer(device, *shape, effect);
    }
}

// Corners in the space of the world matrix.
template <size_t count>
void DrawColoredShape(RenderDevice& device, std::span<const Vec3, count> corners,
                      const PackedColor& color) {
    if (!BeginShape(device)) {
        return;
    }
    std::array<ColoredVertex, count> vertices;
    for (size_t i = 0; i < count; i++) {
        vertices[i] = {corners[i], color};
    }
    VertexBuffer& effect = EnsureBuiltinEffect(device, DeviceEffect::DiffuseOnly);
    SetEffectModel(&effect, "MODEL");
    DrawShape(device, device.batch2D.quadBuffer3D.get(), vertices, effect);
}

// ---- Glow

// Effects gather until the sum of the steps reaches 1: that must not take for ever.
void DrawGlow(RenderDevice& device, DeviceEffect glow, float x, float y, float w, float h,
              float step, int n, float intensity, float aspect) {
    Flush2DBatch(device);
    const int steps = std::clamp(n, 1, maximumGlowSteps);
    VertexBuffer& effect = EnsureBuiltinEffect(device, glow);
    SetEffectVector4Values(&effect, "PARAM", step, 1 / static_cast<float>(steps), intensity,
                           aspect);
    DrawQuad2DAlpha(device, x, y, w, h, 0, 0, 1, 1, 1, 1, 1, 1);
    if (device.batch2D.quadCount > 0) {
        DrawQuads(device, *device.batch2D.quadBatch, device.batch2D.quadCount, effect);
    }
}

} // namespace

void CreateBatch2D(RenderDevice& device) {
    Batch2D& batch = device.batch2D;
    batch.quadBatch =
        MakeBatch<QuadBuffer>(device, texturedFlags, 4 * batchQuadCount, batchQuadCount);
    batch.extQuadBatch = MakeBatch(device, extendedFlags, 4 * batchQuadCount, batchQuadCount);
    batch.lineBatch2D = MakeBatch(device, coloredFlags, batchLineVertices, 0);
    batch.lineBatch3D = MakeBatch(device, coloredFlags, batchLineVertices, 0);
    batch.quadBuffer3D = MakeBatch(device, coloredFlags, 4, 1);
    batch.texturedQuadBuffer = MakeBatch(device, texturedFlags, 4, 1);
}

void Flush2DBatch(RenderDevice& device) {
    Batch2D& batch = device.batch2D;
    if (batch.extQuadCount > 0) {
        if (batch.custom2DEffect != nullptr) {
            DrawQuads(device, *batch.extQuadBatch, batch.extQuadCount, *batch.custom2DEffect);
        }
        batch.extQuadCount = 0;
    }
    FlushLineBatch(device);
    if (batch.quadCount == 0) {
        return;
    }
    QuadBuffer& quads = *QuadsOf(device);
    ScopedStates states = quads.states.value_or(
        ScopedStates{device.drawStates, device.alphaTestEnabled, device.alphaReference});
    const bool isFlat = !batch.quadBatchDepth && batch.custom2DEffect == nullptr;
    const bool leavesDepthOn = isFlat && !quads.states;
    if (!quads.isScopeOpen) {
        quads.states.reset();
    }
    if (isFlat) {
        states.drawStates.pipeline.depthTest = states.drawStates.pipeline.depthWrite = false;
    }
    {
        const ScopedValue keepStates(device.drawStates, states.drawStates);
        const ScopedValue keepTest(device.alphaTestEnabled, states.alphaTestEnabled);
        const ScopedValue keepReference(device.alphaReference, states.alphaReference);
        DrawQuads(
            device, quads, batch.quadCount,
            batch.custom2DEffect != nullptr ? *batch.custom2DEffect : ChooseQuadEffect(device));
    }
    if (leavesDepthOn) { // scripts rely on it
        GpuPipelineState& pipeline = device.drawStates.pipeline;
        pipeline.depthTest = pipeline.depthWrite = true;
        device.renderStateCache[cachedDepth] = depthOn;
    }
}

void FinishScopedQuads(RenderDevice& device) {
    const QuadBuffer* quads = QuadsOf(device);
    if (device.batch2D.quadCount > 0 && quads->states) {
        Flush2DBatch(device);
    }
}

QuadStatesScope::QuadStatesScope(RenderDevice& device, const OwnQuadStates& states)
    : device(device), states(states) {
    QuadBuffer* quads = QuadsOf(device);
    if (quads == nullptr) {
        return;
    }
    constexpr float leastAlpha = 16.0f / 255;
    ScopedStates wanted = {device.drawStates, states.alphaTest, states.alphaTest ? leastAlpha : 0};
    wanted.drawStates.pipeline.depthTest = wanted.drawStates.pipeline.depthWrite = states.depthTest;
    if (states.blend) {
        ApplyBlendMode(wanted.drawStates, 1);
    }
    FlushLineBatch(device);
    if (device.batch2D.quadCount > 0 && quads->states != wanted) {
        Flush2DBatch(device);
    }
    quads->states = wanted;
    quads->isScopeOpen = true;
}

QuadStatesScope::~QuadStatesScope() {
    QuadBuffer* quads = QuadsOf(device);
    if (quads == nullptr) {
        return;
    }
    quads->isScopeOpen = false;
    if (device.batch2D.quadCount == 0) {
        quads->states.reset();
    } else if (device.batch2D.custom2DEffect != nullptr) {
        Flush2DBatch(device); // scripts set its parameters for each quad
    }
    // Without a flush: what is queued has its states.
    GpuPipelineState& pipeline = device.drawStates.pipeline;
    pipeline.depthTest = pipeline.depthWrite = !states.leavesDepthOff;
    device.renderStateCache[cachedDepth] = states.leavesDepthOff ? depthOff : depthOn;
    device.alphaTestEnabled = false;
    device.alphaReference = 0;
    if (states.blend) {
        ApplyBlendMode(device.drawStates, 0);
        device.renderStateCache[cachedBlend] = 0;
    }
}

namespace {

void AddQuad(RenderDevice& device, std::span<const QuadCorner, 4> corners, bool hasDepth,
             const Depths& z, const Vec4& color) {
    Corners places, map;
    for (size_t i = 0; i < corners.size(); i++) {
        places[i] = corners[i].place;
        map[i] = corners[i].map;
    }
    AddQuad(device, places, hasDepth, z, map, OneColor(color.x, color.y, color.z, color.w));
}

} // namespace

void DrawQuad2DCorners(RenderDevice& device, std::span<const QuadCorner, 4> corners,
                       const Vec4& color) {
    AddQuad(device, corners, false, flatDepth, color);
}

void DrawQuad2DDepths(RenderDevice& device, std::span<const QuadCorner, 4> corners,
                      const std::array<float, 4>& depths, const Vec4& color) {
    AddQuad(device, corners, true, depths, color);
}

void FlushLineBatch(RenderDevice& device) {
    Batch2D& batch = device.batch2D;
    if (batch.lineCount2D == 0 && batch.lineCount3D == 0) {
        return;
    }
    VertexBuffer& effect = EnsureBuiltinEffect(device, DeviceEffect::DiffuseOnly);
    if (batch.lineCount2D > 0) {
        SetEffectMatrix(&effect, "MODEL", batch.projection2D);
        DrawLines(device, *batch.lineBatch2D, batch.lineCount2D, effect);
    }
    if (batch.lineCount3D > 0) {
        SetEffectModel(&effect, "MODEL");
        DrawLines(device, *batch.lineBatch3D, batch.lineCount3D, effect);
    }
}

void Set2DBatchEffect(RenderDevice& device, std::shared_ptr<VertexBuffer> effect) {
    Flush2DBatch(device);
    device.batch2D.custom2DEffect = std::move(effect);
}

void Set2DOrigin(RenderDevice& device, float x, float y) {
    device.batch2D.origin2D = {x, y};
}

void DrawQuad2D(RenderDevice& device, float x, float y, float w, float h, float u0, float v0,
                float u1, float v1, float r, float g, float b) {
    DrawQuad2DAlpha(device, x, y, w, h, u0, v0, u1, v1, r, g, b, 1);
}

void DrawQuad2DAlpha(RenderDevice& device, float x, float y, float w, float h, float u0, float v0,
                     float u1, float v1, float r, float g, float b, float a) {
    AddFlatRectangle(device, x, y, w, h, {u0, v0, u1, v1}, OneColor(r, g, b, a));
}

void DrawQuad2DColors(RenderDevice& device, float x, float y, float w, float h, float u0, float v0,
                      float u1, float v1, float rA, float gA, float bA, float aA, float rB,
                      float gB, float bB, float aB, bool horizontal) {
    const PackedColor first = PackVertexColor(rA, gA, bA, aA);
    const PackedColor last = PackVertexColor(rB, gB, bB, aB);
    AddFlatRectangle(device, x, y, w, h, {u0, v0, u1, v1},
                     {first, horizontal ? last : first, last, horizontal ? first : last});
}

void DrawQuad2DRotated(RenderDevice& device, float cx, float cy, float hw, float hh,
                       float angleDegrees, float u0, float v0, float u1, float v1, float r, float g,
                       float b, float a) {
    AddQuad(device, RotatedCorners(cx, cy, hw, hh, angleDegrees), false, flatDepth,
            MapArea{u0, v0, u1, v1}, OneColor(r, g, b, a));
}

void DrawQuad2DSlanted(RenderDevice& device, float x, float y, float slant, float w, float h,
                       float u0, float v0, float u1, float v1, float r, float g, float b, float a) {
    if (!IsOutside(device, x, y, w, h, slant)) {
        Corners corners = RectangleCorners(x, y, w, h);
        corners[0].x += slant;
        corners[1].x += slant;
        AddQuad(device, corners, false, flatDepth, MapArea{u0, v0, u1, v1}, OneColor(r, g, b, a));
    }
}

void DrawQuad2DDepth(RenderDevice& device, float z, float, float x, float y, float w, float h,
                     float u0, float v0, float u1, float v1, float r, float g, float b) {
    if (w != 0 && h != 0 && !IsOutside(device, x, y, w, h)) {
        AddQuad(device, RectangleCorners(x, y, w, h), true, z, MapArea{u0, v0, u1, v1},
                OneColor(r, g, b, 1));
    }
}

void DrawQuad2DDepthAlpha(RenderDevice& device, float z, float, float x, float y, float w, float h,
                          float u0, float v0, float u1, float v1, float r, float g, float b,
                          float a) {
    if (std::abs(w) >= 1 && std::abs(h) >= 1 && !IsOutside(device, x, y, w, h)) {
        AddQuad(device, RectangleCorners(x, y, w, h), true, z, MapArea{u0, v0, u1, v1},
                OneColor(r, g, b, a));
    }
}

void DrawQuad2DRotatedDepth(RenderDevice& device, float z, float, float cx, float cy, float hw,
                            float hh, float angleDegrees, float u0, float v0, float u1, float v1,
                            float r, float g, float b, float a) {
    AddQuad(device, RotatedCorners(cx, cy, hw, hh, angleDegrees), true, z, MapArea{u0, v0, u1, v1},
            OneColor(r, g, b, a));
}

void DrawQuad2DNow(RenderDevice& device, int x, int y, float w, float h, float u0, float v0,
                   float u1, float v1, float r, float g, float b) {
    AddQuad(device, RectangleCorners(static_cast<float>(x), static_cast<float>(y), w, h), true, 1,
            MapArea{u0, v0, u1, v1}, OneColor(r, g, b, 1));
    Flush2DBatch(device);
}

void DrawQuad2DWithVector(RenderDevice& device, const Vec3& vector, float s, float z, float,
                          float x, float y, float w, float h, float u0, float v0, float u1,
                          float v1, float r, float g, float b, float a) {
    Batch2D& batch = device.batch2D;
    if (!batch.output2DEnabled || batch.extQuadBatch == nullptr || w == 0 || h == 0 ||
        IsOutside(device, x, y, w, h)) {
        return;
    }
    if (batch.quadCount > 0 || batch.extQuadCount == batchQuadCount) {
        Flush2DBatch(device);
    }
    const auto quad = QuadVertices(device, RectangleCorners(x, y, w, h), z, MapArea{u0, v0, u1, v1},
                                   OneColor(r, g, b, a));
    std::array<ExtendedVertex, 4> vertices;
    for (size_t i = 0; i < vertices.size(); i++) {
        vertices[i] = {quad[i], {vector.x, vector.y}, {vector.z, s}};
    }
    WriteVertices(*batch.extQuadBatch, 4 * batch.extQuadCount, vertices);
    batch.extQuadCount++;
}

void DrawLine2D(RenderDevice& device, float x1, float y1, float x2, float y2, float r, float g,
                float b) {
    DrawLine2DAlpha(device, x1, y1, x2, y2, r, g, b, 1);
}

void DrawLine2DAlpha(RenderDevice& device, float x1, float y1, float x2, float y2, float r, float g,
                     float b, float a) {
    AddLine2D(device, {x1, y1, lineDepth}, {x2, y2, lineDepth}, device.batch2D.lineOffset,
              PackVertexColor(r, g, b, a));
}

void DrawLine2DDepth(RenderDevice& device, float x1, float y1, float z1, float, float x2, float y2,
                     float z2, float, float r, float g, float b) {
    AddLine2D(device, {x1, y1, z1}, {x2, y2, z2}, {}, PackVertexColor(r, g, b, 1));
}

void DrawLine3DProjected(RenderDevice& device, const Vec3& point1, const Vec3& point2, float r,
                         float g, float b) {
    Vec3 from = point1, to = point2;
    if (ProjectSegment(device, from, to)) {
        AddLine2D(device, from, to, {}, PackVertexColor(r, g, b, 1));
    }
}

void DrawProjectedLine(RenderDevice& device, const Vec3& point1, const Vec3& point2, float r,
                       float g, float b) {
    Vec3 from = point1, to = point2;
    if (!ProjectSegment(device, from, to)) {
        return;
    }
    DrawLine2D(device, from.x + 1, from.y, to.x - 1, to.y, r, g, b);
    for (const float down : {-1.0f, 1.0f, 0.0f}) {
        DrawLine2D(device, from.x, from.y + down, to.x, to.y + down, r, g, b);
    }
}

void DrawLine3D(RenderDevice& device, const Vec3& point1, const Vec3& point2, float r, float g,
                float b) {
    AddLine(device, device.batch2D.lineBatch3D.get(), device.batch2D.lineCount3D, point1, point2,
            PackVertexColor(r, g, b, 1));
}

void DrawQuad3D(RenderDevice& device, std::span<const Vec3, 4> corners, float r, float g, float b) {
    if (device.batch2D.output2DEnabled) {
        Flush2DBatch(device);
    }
    DrawColoredShape(device, corners, PackVertexColor(r, g, b, 1));
}

void DrawTexturedQuad4(RenderDevice& device, std::span<const ObjectVertex* const, 4> corners,
                       float r, float g, float b, float a) {
    if (!BeginShape(device)) {
        return;
    }
    const PackedColor color = PackVertexColor(r, g, b, a);
    std::array<TexturedVertex, 4> vertices;
    for (size_t i = 0; i < vertices.size(); i++) {
        vertices[i] = {Position(*corners[i]), color, {corners[i]->u, corners[i]->v}};
    }
    VertexBuffer& effect = EnsureBuiltinEffect(device, DeviceEffect::DiffuseModel);
    const int texture = device.selection.textureStages[0];
    ShowTexture(effect, texture);
    const bool isOtherTarget =
        texture < 0 && device.currentTargetId != firstRenderTargetId - texture - 1;
    const std::shared_ptr<const GpuTexture> target =
        isOtherTarget ? RenderTargetTexture(device, texture) : nullptr;
    if (target != nullptr && effect.effect != nullptr && device.gpu != nullptr &&
        IsShownSmaller(device, *target, corners)) {
        SetParameterTexture(FindDeviceParameter(*effect.effect, DeviceParameter::Tex),
                            WithAllLevels(*device.gpu, target));
    }
    SetEffectModel(&effect, "MODEL");
    DrawShape(device, device.batch2D.texturedQuadBuffer.get(), vertices, effect);
}

void DrawTriangle2D(RenderDevice& device, float x0, float y0, float x1, float y1, float x2,
                    float y2, float u0, float v0, float u1, float v1, float u2, float v2, float r,
                    float g, float b, float a) {
    if (!BeginShape(device)) {
        return;
    }
    const Vec2 centre = ViewportCentre(device);
    const PackedColor color = PackVertexColor(r, g, b, a);
    const auto vertex = [&](float x, float y, float u, float v) {
        return TexturedVertex{{x - centre.x, y - centre.y, flatDepth}, color, {u, v}};
    };
    VertexBuffer& effect = EnsureBuiltinEffect(device, DeviceEffect::QuadsAlphaTest);
    Prepare2DEffect(device, effect);
    DrawShape(device, device.batch2D.texturedQuadBuffer.get(),
              std::array{vertex(x0, y0, u0, v0), vertex(x1, y1, u1, v1), vertex(x2, y2, u2, v2)},
              effect);
}

void DrawTriangle3D(RenderDevice& device, std::span<const Vec3, 3> corners, float r, float g,
                    float b) {
    DrawColoredShape(device, corners, PackVertexColor(r, g, b, 1));
}

void DrawTriangle2DColors(RenderDevice& device, float x0, float y0, float x1, float y1, float x2,
                          float y2, std::span<const Vec3, 3> colors) {
    if (!BeginShape(device)) {
        return;
    }
    const Vec2 centre = ViewportCentre(device);
    const auto vertex = [&](float x, float y, const Vec3& color) {
        return ColoredVertex{{x - centre.x, y - centre.y, flatDepth},
                             PackVertexColor(color.x, color.y, color.z, 1)};
    };
    VertexBuffer& effect = EnsureBuiltinEffect(device, DeviceEffect::DiffuseOnly);
    SetEffectMatrix(&effect, "MODEL", device.batch2D.projection2D);
    DrawShape(
        device, device.batch2D.quadBuffer3D.get(),
        std::array{vertex(x0, y0, colors[0]), vertex(x1, y1, colors[1]), vertex(x2, y2, colors[2])},
        effect);
}

void DrawParamQuad(RenderDevice& device, float x, float y, float w, float h, float step, int n,
                   float intensity, float aspect) {
    DrawGlow(device, DeviceEffect::QuadGlow, x, y, w, h, step, n, intensity, aspect);
}

void DrawParamQuad2(RenderDevice& device, float x, float y, float w, float h, float step, int n,
                    float intensity, float aspect) {
    DrawGlow(device, DeviceEffect::QuadGlow2, x, y, w, h, step, n, intensity, aspect);
}

void PreparePointSpriteEffect(RenderDevice& device, int texture, const Vec3& size) {
    VertexBuffer& effect = EnsureBuiltinEffect(device, DeviceEffect::PointClouds);
    SetEffectModel(&effect, "MODEL");
    SetEffectMatrix(&effect, "WORLDVIEW", PlaceInView(device, device.effectWorld));
    SetEffectConstant(&effect, "PSIZE", size);
    ShowTexture(effect, texture);
    SetCurrentEffectBuffer(device, &effect);
}
