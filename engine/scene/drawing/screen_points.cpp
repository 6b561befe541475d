#include "engine/scene/drawing/screen_points.h"

#include <cmath>

#include "engine/render/render_device.h"
#include "engine/scene/scene_settings.h"

ScreenPlaces ScreenPlacesOf(const RenderDevice& device, const Mat4& world) {
    ScreenPlaces places = {.projectionDistance = device.projectionDistance};
    Mat4Multiply(places.toView, world, device.viewMatrix);
    Mat4Multiply(places.toPixels, device.projectionMatrix, device.viewportMatrix);
    return places;
}

ScreenPoint FindScreenPoint(const ScreenPlaces& places, const Vec3& point, float depthOffset) {
    const Vec3 seen = Transformed(point, places.toView);
    const Vec4 pixel = ProjectPointToScreen({seen.x, seen.y, seen.z, 1}, places.toPixels);
    const Vec4 moved =
        ProjectPointToScreen({seen.x, seen.y, seen.z - depthOffset, 1}, places.toPixels);
    return {.x = pixel.x,
            .y = pixel.y,
            .depth = moved.z,
            .distance = seen.z,
            .unitSize = seen.z > 0 ? places.projectionDistance / seen.z : 0};
}

ScreenPoint FindScreenPoint(const RenderDevice& device, const Vec3& point, const Mat4& world,
                            float depthOffset) {
    return FindScreenPoint(ScreenPlacesOf(device, world), point, depthOffset);
}

bool IsSphereInDeviceView(const RenderDevice& device, const Vec3& centre, float radius) {
    const Mat4& projection = device.projectionMatrix;
    const Vec3 place = Transformed(centre, device.viewMatrix);
    const bool hasParallelRays = projection[15] == 1;
    const auto isBeside = [&](float offset, float scale) {
        // The distance from the edge of the view, along the normal of that side.
        return hasParallelRays
                   ? std::abs(offset) - radius > 1 / scale
                   : std::abs(offset) * scale - place.z > radius * std::sqrt(scale * scale + 1);
    };
    return place.z > -radius && !isBeside(place.x, projection[0]) &&
           !isBeside(place.y, projection[5]);
}
