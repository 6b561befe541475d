#include "engine/scene/drawing/thunder_bolts.h"

#include "engine/render/drawing.h"
#include "engine/render/render_device.h"
#include "platform/basics/random_table.h"

namespace {

constexpr int lastPoint = thunderPoints - 1;
constexpr int verticesOfBolt = 2 * thunderPoints;
constexpr int indicesOfBolt = 6 * lastPoint;

float NextShift(int& position) {
    constexpr int numbers = 1024;
    const int value = RandomTable()[static_cast<unsigned>(position) % numbers];
    position = (position + 1) % numbers;
    return static_cast<float>(value % 100 - 50) * 0.0025f;
}

// Bends the points between these two. The order in which the numbers are drawn gives the shape.
void BendSpan(std::span<Vec3, thunderPoints> points, int first, int last, const Vec3& from,
              const Vec3& to, int& randomPosition) {
    points[first] = from;
    points[last] = to;
    const Vec3 span = to - from;
    const float length = Vec3Length(span);
    Vec3 up, side;
    Vec3PerpendicularBasis(up, span, 0);
    Vec3PerpendicularBasis(side, span, 1);
    const float upwards = NextShift(randomPosition), sideways = NextShift(randomPosition);
    const Vec3 middle = (from + to) * 0.5f + up * (upwards * length) + side * (sideways * length);
    if (last - first >= 2) {
        const int between = (first + last) / 2;
        BendSpan(points, first, between, from, middle, randomPosition);
        BendSpan(points, between, last, middle, to, randomPosition);
    }
}

// Across the bolt and the view, so that it is equally wide whichever way it runs.
void BuildThunderRibbon(VertexBuffer& buffer, int firstVertex, ThunderBolt& bolt,
                        const Vec3& view) {
    const std::array<Vec3, thunderPoints> points =
        BuildLightningPath(bolt.a, bolt.b, bolt.randomPosition);
    const Vec3 way = bolt.b - bolt.a;
    Vec3 side;
    Vec3Cross(side, view, way);
    if (!(Vec3Length(side) > 1e-4f * Vec3Length(way))) {
        Vec3PerpendicularBasis(side, view, 1);
    }
    Vec3Normalize(side);
    side *= Vec3Length(way) / 70;
    for (int i = 0; i < verticesOfBolt; i++) {
        const bool isRight = i % 2 == 1;
        VertexBufferSetPosition(buffer, firstVertex + i, points[i / 2] + (isRight ? side : -side));
        VertexBufferSetColor(buffer, firstVertex + i, 1, 1, 1, bolt.alpha);
        VertexBufferSetUV(buffer, firstVertex + i, isRight ? 1.0f : 0.0f, 1.0f / 3);
    }
}

// With room for so many bolts.
bool EnsureBuffer(RenderDevice& device, std::shared_ptr<VertexBuffer>& buffer, int bolts) {
    if (buffer != nullptr && buffer->device == &device &&
        buffer->vertexCount >= bolts * verticesOfBolt) {
        return true;
    }
    buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    buffer->name = "thunder";
    buffer->flags = bufferPosition | bufferColor | bufferMap;
    if (!VertexBufferAllocate(*buffer, bolts * verticesOfBolt, bolts * indicesOfBolt)) {
        buffer.reset();
        return false;
    }
    VertexBufferCreateIndexResource(*buffer);
    for (int bolt = 0, triangle = 0; bolt < bolts; bolt++) {
        for (int i = 0; i < lastPoint; i++) {
            const int vertex = bolt * verticesOfBolt + 2 * i;
            VertexBufferSetTriangle(*buffer, triangle++, vertex, vertex + 1, vertex + 2);
            VertexBufferSetTriangle(*buffer, triangle++, vertex + 1, vertex + 3, vertex + 2);
        }
    }
    VertexBufferUnlockIndices(*buffer);
    buffer->drawFilterOn = true;
    return true;
}

} // namespace

std::array<Vec3, thunderPoints> BuildLightningPath(const Vec3& a, const Vec3& b,
                                                   int& randomPosition) {
    std::array<Vec3, thunderPoints> points;
    BendSpan(points, 0, lastPoint, a, b, randomPosition);
    return points;
}

void DrawThunderBolts(RenderDevice& device, std::shared_ptr<VertexBuffer>& buffer,
                      std::span<ThunderBolt> bolts) {
    if (bolts.empty() || !EnsureBuffer(device, buffer, static_cast<int>(bolts.size()))) {
        return;
    }
    Mat4 toWorld;
    Mat4Inverse(toWorld, device.viewMatrix);
    VertexBufferLock(*buffer);
    for (int i = 0; i < std::ssize(bolts); i++) {
        BuildThunderRibbon(*buffer, i * verticesOfBolt, bolts[i],
                           {toWorld[8], toWorld[9], toWorld[10]});
    }
    VertexBufferUnlock(*buffer);

    constexpr int allGroups = 0x41, addedGroup = 2;
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderDepth, depthNoWrite);
    SetRenderState(device, renderCull, cullNone);
    SetRenderState(device, renderBlend, blendAlphaAdd);
    SetRenderState(device, renderBlendGroups, allGroups);
    ResetWorldMatrix(device);
    SetCurrentEffectBuffer(device, nullptr);
    const std::shared_ptr<TextureManager> own = device.textures;
    const auto texturesOf = [&own](const ThunderBolt& bolt) {
        return bolt.textures != nullptr ? bolt.textures : own;
    };
    // Neighbours with the same texture are one draw.
    for (size_t i = 0; i < bolts.size();) {
        size_t end = i + 1;
        while (end < bolts.size() && bolts[end].texture == bolts[i].texture &&
               texturesOf(bolts[end]) == texturesOf(bolts[i])) {
            end++;
        }
        buffer->drawRanges = {{.indexStart = static_cast<int>(i) * indicesOfBolt,
                               .indexEnd = static_cast<int>(end) * indicesOfBolt,
                               .vertexStart = static_cast<int>(i) * verticesOfBolt,
                               .vertexEnd = static_cast<int>(end) * verticesOfBolt,
                               .texture = bolts[i].texture,
                               .blendGroup = addedGroup}};
        SetTextureTable(device, texturesOf(bolts[i]));
        SetCurrentVertexBuffer(device, buffer.get());
        DrawVertexBuffer(device);
        i = end;
    }
    SetTextureTable(device, own);
    SetRenderState(device, renderBlend, blendOff);
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderCull, cullBack);
}
