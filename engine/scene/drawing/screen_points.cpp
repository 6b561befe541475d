#include "engine/scene/drawing/screen_points.h"

#include <cmath>

#include "engine/render/quad_states.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/view_culling.h"

PointView PointsInView(const RenderDevice& device, const Mat4& world) {
    const Vec3 eye = EyeOfView(device.viewMatrix);
    if (!HasMapCoordinates(eye) || HasMapCoordinates(TranslationOf(world))) {
        return {PlaceInView(device, world), {}};
    }
    Mat4 fromWorld, near;
    Mat4Inverse(fromWorld, world);
    const Vec3 from = Transformed(eye, fromWorld);
    Mat4TranslateVec(near, from);
    Mat4PostMultiply(near, world);
    return {PlaceInView(device, near), from};
}

ScreenPlaces ScreenPlacesOf(const RenderDevice& device, const Mat4& world) {
    ScreenPlaces places = {.toView = PointsInView(device, world),
                           .projectionDistance = device.projectionDistance,
                           .viewScale = ScaleOfView(device)};
    Mat4Multiply(places.toPixels, device.projectionMatrix, device.viewportMatrix);
    if (!IsTargetScreen(device)) {
        places.projectionDistance = std::abs(places.toPixels[5]); // the device's is the screen's
        places.widthOfSquare = std::abs(places.toPixels[0]) / places.projectionDistance;
    }
    return places;
}

ScreenPoint FindScreenPoint(const ScreenPlaces& places, const Vec3& point, float depthOffset) {
    const Vec3 seen = places.toView(point);
    const Vec4 pixel = ProjectPointToScreen({seen.x, seen.y, seen.z, 1}, places.toPixels);
    const Vec4 moved = ProjectPointToScreen(
        {seen.x, seen.y, seen.z - depthOffset * places.viewScale, 1}, places.toPixels);
    const float unitSize = seen.z > 0 ? places.projectionDistance * places.viewScale / seen.z : 0;
    return {.x = pixel.x,
            .y = pixel.y,
            .depth = moved.z,
            .distance = seen.z,
            .unitSize = unitSize,
            .unitWidth = unitSize * places.widthOfSquare};
}

ScreenPoint FindScreenPoint(const RenderDevice& device, const Vec3& point, const Mat4& world,
                            float depthOffset) {
    return FindScreenPoint(ScreenPlacesOf(device, world), point, depthOffset);
}

void DrawScreenWall(RenderDevice& device, const ScreenWall& wall) {
    const Mat4& projection = device.projectionMatrix;
    const Mat4& viewport = device.viewportMatrix;
    const GpuViewport& area = wall.area;
    std::array<QuadCorner, 4> corners;
    std::array<float, 4> depths;
    for (int i = 0; i < 4; i++) {
        const bool isRight = i == 1 || i == 2, isLower = i > 1;
        const Vec2 place = {area.x + (isRight ? area.width : 0),
                            area.y + (isLower ? area.height : 0)};
        corners[i] = {
            place,
            {isRight ? wall.mapEnd.x : wall.mapStart.x, isLower ? wall.mapEnd.y : wall.mapStart.y}};
        const float x = ((place.x - viewport[12]) / viewport[0] - projection[8]) / projection[0];
        const float y = ((place.y - viewport[13]) / viewport[5] - projection[9]) / projection[5];
        depths[i] = ProjectPointToScreen({x * wall.distance, y * wall.distance, wall.distance, 1},
                                         projection)
                        .z;
    }
    DrawQuad2DDepths(device, corners, depths, wall.color);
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
