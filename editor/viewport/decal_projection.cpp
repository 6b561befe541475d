#include "editor/viewport/decal_projection.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "editor/viewport/editor_buffers.h"

namespace {

constexpr int cells = 20; // a side; even, so that the picture's edges run between cells

struct DecalVertex {
    Vec2 place, map;
    bool isPole = false; // it has no column of its own
};
using DecalTriangle = std::array<DecalVertex, 3>;

// What the view shows at this point of its picture.
DecalVertex VertexAt(const CubeFace& face, float column, float row) {
    constexpr float pi = std::numbers::pi_v<float>;
    Mat4 view;
    Mat4LookAlong(view, {}, face.direction, 0);
    const Vec2 map = {column / cells, row / cells};
    const float sign = face.isFlipped ? -1 : 1;
    const Vec3 seen = {sign * (2 * map.x - 1), sign * (2 * map.y - 1), 1};
    const Vec3 ray = {Vec3Dot(seen, {view[0], view[1], view[2]}),
                      Vec3Dot(seen, {view[4], view[5], view[6]}),
                      Vec3Dot(seen, {view[8], view[9], view[10]})};
    const float level = std::hypot(ray.x, ray.z);
    return {{0.5f + std::atan2(ray.x, -ray.z) / (2 * pi), 0.5f + std::atan2(-ray.y, level) / pi},
            map,
            level < 0.001f};
}

void AddClockwise(std::vector<DecalTriangle>& triangles, DecalTriangle corners) {
    const Vec2 a = corners[1].place - corners[0].place;
    const Vec2 b = corners[2].place - corners[0].place;
    if (a.x * b.y < a.y * b.x) {
        std::swap(corners[1], corners[2]);
    }
    triangles.push_back(corners);
}

// Corners on the picture's left and right edge go to the side of the cell's middle. A pole is a
// whole row of the picture, so a triangle that touches it becomes a quad.
void AddTriangle(std::vector<DecalTriangle>& triangles, DecalTriangle corners, float middleX) {
    for (DecalVertex& corner : corners) {
        corner.place.x -= std::round(corner.place.x - middleX);
    }
    const auto pole = std::ranges::find_if(corners, &DecalVertex::isPole);
    if (pole == corners.end()) {
        AddClockwise(triangles, corners);
        return;
    }
    std::swap(*pole, corners[0]);
    DecalVertex first = corners[0], second = corners[0];
    first.place.x = corners[1].place.x;
    second.place.x = corners[2].place.x;
    AddClockwise(triangles, {first, corners[1], corners[2]});
    AddClockwise(triangles, {first, second, corners[2]});
}

std::vector<DecalTriangle> LayOutFace(const CubeFace& face) {
    std::vector<DecalTriangle> triangles;
    for (int i = 0; i < cells * cells; i++) {
        const auto x = static_cast<float>(i % cells);
        const auto y = static_cast<float>(i / cells);
        const float middleX = VertexAt(face, x + 0.5f, y + 0.5f).place.x;
        std::array<DecalVertex, 4> quad = {VertexAt(face, x, y), VertexAt(face, x + 1, y),
                                           VertexAt(face, x + 1, y + 1), VertexAt(face, x, y + 1)};
        // Diagonals point to the middle of the face, where a pole may be.
        if ((2 * x < cells) != (2 * y < cells)) {
            std::rotate(quad.begin(), quad.begin() + 1, quad.end());
        }
        AddTriangle(triangles, {quad[0], quad[1], quad[2]}, middleX);
        AddTriangle(triangles, {quad[0], quad[2], quad[3]}, middleX);
    }
    return triangles;
}

std::shared_ptr<VertexBuffer> BuildIconPartBuffer(RenderDevice& device, int part) {
    constexpr int flags =
        bufferPosition | bufferColor | bufferMap | bufferVertexMaps | bufferStatic;
    const std::vector<DecalTriangle> triangles = LayOutFace(cubeFaces[part]);
    const int count = static_cast<int>(triangles.size());
    std::shared_ptr<VertexBuffer> buffer = MakeEditorBuffer(device, flags, 3 * count, count);
    if (buffer == nullptr) {
        return nullptr;
    }
    VertexBufferLock(*buffer);
    for (int i = 0; i < 3 * count; i++) {
        const DecalVertex& vertex = triangles[i / 3][i % 3];
        VertexBufferSetPosition(*buffer, i, {vertex.place.x, vertex.place.y, 0.9f});
        VertexBufferSetUV(*buffer, i, vertex.map.x, vertex.map.y);
        VertexBufferSetColor(*buffer, i, 1, 1, 1, 1);
    }
    VertexBufferUnlock(*buffer);
    VertexBufferCreateIndexResource(*buffer);
    for (int i = 0; i < count; i++) {
        VertexBufferSetTriangle(*buffer, i, 3 * i, 3 * i + 1, 3 * i + 2);
    }
    VertexBufferUnlockIndices(*buffer);
    return buffer;
}

} // namespace

void CreateDecalProjectionBuffers(RenderDevice& device, DecalProjection& projection) {
    if (projection.effDecalProjection != nullptr) {
        return;
    }
    for (int part = 0; part < std::ssize(cubeFaces); part++) {
        projection.decalPartBuffers[part] = BuildIconPartBuffer(device, part);
    }
    projection.effDecalProjection = MakeEditorEffectBuffer(device, "decal");
    SetEditorEffect(*projection.effDecalProjection);
}
