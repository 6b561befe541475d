#include "engine/scene/drawing/screen_points.h"

#include <cmath>

#include "engine/render/render_device.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/view_culling.h"

ScreenPlaces ScreenPlacesOf(const RenderDevice& device, const Mat4& world) {
    ScreenPlaces places = {.projectionDistance = device.projectionDistance,
                           .viewScale = ScaleOfView(device)};
    Mat4Multiply(places.toView, world, device.viewMatrix);
    Mat4Multiply(places.toPixels, device.projectionMatrix, device.viewportMatrix);
    return places;
}

ScreenPoint FindScreenPoint(const ScreenPlaces& places, const Vec3& point, float depthOffset) {
    const Vec3 seen = Transformed(point, places.toView);
    const Vec4 pixel = ProjectPointToScreen({seen.x, seen.y, seen.z, 1}, places.toPixels);
    const Vec4 moved = ProjectPointToScreen(
        {seen.x, seen.y, seen.z - depthOffset * places.viewScale, 1}, places.toPixels);
    return {.x = pixel.x,
            .y = pixel.y,
            .depth = moved.z,
            .distance = seen.z,
            .unitSize = seen.z > 0 ? places.projectionDistance * places.viewScale / seen.z : 0};
}

ScreenPoint FindScreenPoint(const RenderDevice& device, const Vec3& point, const Mat4& world,
                            float depthOffset) {
    return FindScreenPoint(ScreenPlacesOf(device, world), point, depthOffset);
}

bool IsSphereInDeviceView(const RenderDevice& device, const Vec3& centre, float radius) {
    const Mat4& projection = device.projectionMatrix;
    const Vec3 place = Transformed(centre, device.viewMatrix);
    const bool hasParallelRays = projection[15] == 1;
    const float reach = radius * ScaleOfView(device);
    // The edges of the view lie where the place on the picture is 1 or -1; those of eyes in a
    // headset are shifted.
    const auto isBeside = [&](float offset, float scale, float shift) {
        if (hasParallelRays) {
            return std::abs(offset) - reach > 1 / scale;
        }
        const auto isBeyond = [&](float side) {
            const float slope = 1 - shift * side;
            return offset * side * scale - place.z * slope >
                   reach * std::sqrt(scale * scale + slope * slope);
        };
        return isBeyond(1) || isBeyond(-1);
    };
    return place.z > -reach && !isBeside(place.x, projection[0], projection[8]) &&
           !isBeside(place.y, projection[5], projection[9]);
}
