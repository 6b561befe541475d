#include "engine/scene/drawing/circle_marker.h"

#include <algorithm>
#include <vector>

#include "engine/render/render_device.h"
#include "engine/scene/drawing/screen_points.h"

namespace {

// More for larger rings.
int CountSegments(float radius, int screenWidth) {
    constexpr float least = 12, most = 32;
    const float part = radius / static_cast<float>(std::max(screenWidth, 1));
    return static_cast<int>(std::min(least + 32 * std::sqrt(part), most));
}

} // namespace

void DrawScreenCircle(SceneRecord& scene, const Vec3& point, float radius, float red, float green,
                      float blue, float depthOffset) {
    if (scene.device == nullptr) {
        return;
    }
    RenderDevice& device = *scene.device;
    const ScreenPoint centre = FindScreenPoint(device, point, device.worldMatrix, depthOffset);
    const float size = radius * centre.unitSize;
    if (!(centre.distance > 0) || !(size >= 0)) {
        return;
    }
    const int count = CountSegments(size, device.screenWidth);
    std::vector<Vec2> corners;
    for (int i = 0; i <= count; i++) {
        const float angle = 360.0f * static_cast<float>(i) / static_cast<float>(count);
        corners.push_back({centre.x + size * std::cos(angle * degreesToRadians),
                           centre.y + size * std::sin(angle * degreesToRadians)});
    }
    const auto drawRing = [&](const Vec2& offset, float behind, const Vec3& color) {
        for (int i = 0; i < count; i++) {
            const Vec2 from = corners[i] + offset, to = corners[i + 1] + offset;
            DrawLine2DDepth(device, from.x, from.y, centre.depth + behind, 1, to.x, to.y,
                            centre.depth, 1, color.x, color.y, color.z);
        }
    };
    // A dark outline keeps it readable before everything.
    for (const Vec2& offset : {Vec2{1, 0}, Vec2{-1, 0}, Vec2{0, 1}, Vec2{0, -1}}) {
        drawRing(offset, 0.00001f, {});
    }
    drawRing({}, 0, {red, green, blue});
}
