#include "engine/scene/drawing/mirrored_view.h"

#include <cmath>

#include "engine/render/render_device.h"

namespace {

// In the space of the view, with a normal of unit length.
Vec4 PlaneInView(const RenderDevice& device, const Vec4& plane) {
    Mat4 toWorld;
    Mat4Inverse(toWorld, device.viewMatrix);
    const auto row = [&](int i) {
        return toWorld[i] * plane.x + toWorld[i + 1] * plane.y + toWorld[i + 2] * plane.z +
               toWorld[i + 3] * plane.w;
    };
    const Vec3 normal = {row(0), row(4), row(8)};
    const float scale = 1 / Vec3Length(normal);
    return {normal.x * scale, normal.y * scale, normal.z * scale, row(12) * scale};
}

// How the depth is computed from a point in the view.
void SetDepths(RenderDevice& device, const Vec4& depth) {
    FlushLineBatch(device);
    Flush2DBatch(device);
    for (Mat4* projection : {&device.projectionMatrix, &device.effectProjection}) {
        (*projection)[2] = depth.x;
        (*projection)[6] = depth.y;
        (*projection)[10] = depth.z;
        (*projection)[14] = depth.w;
    }
    device.effectProjection[6] *= -1; // effects see y downwards
    device.matricesVersion++;
}

bool HasParallelRays(const RenderDevice& device) {
    return device.projectionMatrix[15] == 1;
}

} // namespace

void CutViewAtMirror(RenderDevice& device, const Vec4& plane) {
    constexpr float overlap = 0.005f; // leaves no gap where something stands in the water
    const Vec4 mirror = PlaneInView(device, plane);
    if (HasParallelRays(device) || !(mirror.w > device.nearPlane)) {
        return;
    }
    // Grows from 0 at the mirror to the largest value at a corner of the far plane, which gets the
    // depth 1.
    const Vec4 behind = {-mirror.x, -mirror.y, -mirror.z, overlap - mirror.w};
    const Mat4& projection = device.projectionMatrix;
    const auto largest = [&](float slope, int axis) {
        const float scale = projection[5 * axis], shift = projection[8 + axis];
        return std::max(slope * (1 - shift) / scale, slope * (-1 - shift) / scale);
    };
    const float farthest =
        largest(behind.x, 0) + largest(behind.y, 1) + behind.z + behind.w / device.farPlane;
    if (farthest > 0) { // else the mirror isn't in view
        const float scale = 1 / farthest;
        SetDepths(device, {behind.x * scale, behind.y * scale, behind.z * scale, behind.w * scale});
    }
}

void UncutView(RenderDevice& device) {
    if (!HasParallelRays(device)) {
        const float depth = device.farPlane / (device.farPlane - device.nearPlane);
        SetDepths(device, {0, 0, depth, -device.nearPlane * depth});
    }
}
