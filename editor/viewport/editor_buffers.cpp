#include "editor/viewport/editor_buffers.h"

#include "engine/render/effect_sources.h"
#include "engine/render/object_buffers.h"
#include "engine/shapes/mesh_building.h"
#include "engine/shapes/primitives.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr int circlePoints = 32;

void SetVertex(VertexBuffer& buffer, int vertex, const Vec3& position, const Vec4& colour) {
    VertexBufferSetPosition(buffer, vertex, position);
    VertexBufferSetColor(buffer, vertex, colour.x, colour.y, colour.z, colour.w);
}

std::shared_ptr<VertexBuffer> MakeDisc(RenderDevice& device) {
    std::shared_ptr<VertexBuffer> disc =
        MakeEditorBuffer(device, bufferPosition | bufferColor, circlePoints + 1, circlePoints);
    if (disc == nullptr) {
        return nullptr;
    }
    VertexBufferLock(*disc);
    SetVertex(*disc, 0, {}, {1, 1, 1, 1});
    const std::vector<Vec2> circle = MakeCircle(circlePoints);
    for (int i = 0; i < circlePoints; i++) {
        SetVertex(*disc, i + 1, {circle[i].x, circle[i].y, 0}, {0, 0, 0, 0});
    }
    VertexBufferUnlock(*disc);
    VertexBufferCreateIndexResource(*disc);
    for (int i = 0; i < circlePoints; i++) {
        VertexBufferSetTriangle(*disc, i, 0, (i + 1) % circlePoints + 1, i + 1);
    }
    VertexBufferUnlockIndices(*disc);
    return disc;
}

std::shared_ptr<VertexBuffer> MakeRing(RenderDevice& device) {
    std::shared_ptr<VertexBuffer> ring =
        MakeEditorBuffer(device, bufferPosition | bufferColor, 2 * circlePoints, 2 * circlePoints);
    if (ring == nullptr) {
        return nullptr;
    }
    FillRingVertexBuffer(*ring, {1, {1, 1, 1, 1}}, {2, {0, 0, 0, 0}});
    VertexBufferCreateIndexResource(*ring);
    for (int i = 0; i < circlePoints; i++) {
        const int next = (i + 1) % circlePoints;
        VertexBufferSetTriangle(*ring, 2 * i, i, next, next + circlePoints);
        VertexBufferSetTriangle(*ring, 2 * i + 1, i, next + circlePoints, i + circlePoints);
    }
    VertexBufferUnlockIndices(*ring);
    return ring;
}

std::shared_ptr<VertexBuffer> MakeArrow(RenderDevice& device) {
    constexpr int flags =
        bufferPosition | bufferMap | bufferNormal | bufferVertexMaps | bufferStatic;
    Object3D arrow;
    CreateArrowMesh(arrow, 1.5f, 0.025f, 8);
    return CreateVertexBufferFromObject(device, arrow, flags);
}

void BuildCircleVertexBuffer(RenderDevice& device, EditorBuffers& buffers) {
    buffers.gizmoDiscBuffer = MakeDisc(device);
    buffers.gizmoRingBuffer = MakeRing(device);
}

} // namespace

void CreateEditorBuffers(RenderDevice& device, EditorBuffers& buffers) {
    if (buffers.arrow != nullptr) {
        return;
    }
    buffers.arrow = MakeArrow(device);
    BuildCircleVertexBuffer(device, buffers);
}

void FillRingVertexBuffer(VertexBuffer& ring, const RingEdge& inner, const RingEdge& outer) {
    const std::vector<Vec2> circle = MakeCircle(circlePoints);
    const auto place = [&](int i, float radius) {
        return Vec3{circle[i].x * radius, circle[i].y * radius, 0};
    };
    VertexBufferLock(ring);
    for (int i = 0; i < circlePoints; i++) {
        SetVertex(ring, i, place(i, inner.radius), inner.colour);
        SetVertex(ring, i + circlePoints, place(i, outer.radius), outer.colour);
    }
    VertexBufferUnlock(ring);
}

std::shared_ptr<VertexBuffer> MakeEditorBuffer(RenderDevice& device, int flags, int vertexCount,
                                               int triangleCount) {
    auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    buffer->flags = flags;
    const bool hasRoom = VertexBufferAllocate(*buffer, vertexCount, 3 * triangleCount);
    return hasRoom ? buffer : nullptr;
}

std::shared_ptr<VertexBuffer> MakeEditorEffectBuffer(RenderDevice& device, std::string_view name) {
    auto buffer = std::make_shared<VertexBuffer>();
    buffer->name = name;
    VertexBufferSetDevice(*buffer, device);
    if (!FillVertexBufferUnitCube(*buffer)) {
        VertexBufferRelease(*buffer); // effects work without it
    }
    return buffer;
}

void SetEditorEffect(VertexBuffer& buffer) {
    const std::string folder =
        JoinPath(JoinPath(buffer.device->options.programFolder, "effects"), "editor");
    SetProgramEffect(buffer,
                     ReadTextFile(JoinPath(folder, buffer.name + ".txt")).value_or(std::string()));
}

void EnsureEditorEffect(RenderDevice& device, std::shared_ptr<VertexBuffer>& buffer,
                        std::string_view name) {
    if (buffer == nullptr || buffer->device != &device) {
        buffer = MakeEditorEffectBuffer(device, name);
        SetEditorEffect(*buffer);
    }
}
