#include "engine/scene/drawing/screen_points.h"

#include "engine/render/render_device.h"
#include "engine/scene/scene_settings.h"

ScreenPoint FindScreenPoint(const RenderDevice& device, const Vec3& point, const Mat4& world,
                            float depthOffset) {
    const Vec3 seen = Transformed(Transformed(point, world), device.viewMatrix);
    Mat4 toPixels;
    Mat4Multiply(toPixels, device.projectionMatrix, device.viewportMatrix);
    const Vec4 pixel = ProjectPointToScreen({seen.x, seen.y, seen.z, 1}, toPixels);
    const Vec4 moved = ProjectPointToScreen({seen.x, seen.y, seen.z - depthOffset, 1}, toPixels);
    return {.x = pixel.x,
            .y = pixel.y,
            .depth = moved.z,
            .distance = seen.z,
            .unitSize = seen.z > 0 ? device.projectionDistance / seen.z : 0};
}
