#include "editor/viewport/view_space.h"

#include <algorithm>

#include "editor/state/editor_program.h"
#include "editor/viewport/view_state.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_settings.h"

void SetEditorView(EditorProgram& program) {
    const EditorLayout& layout = program.layout;
    const int height = std::max(layout.viewportHeight - layout.viewTop, 1);
    SetViewport(program.device, 0, layout.viewTop, layout.viewportWidth, layout.viewTop + height);
    SetProjectionForSize(program.device, layout.viewportWidth, height);
    SetViewMatrix(program.device, CurrentEditor(program).camera.frameCameraMatrix);
}

float NearPlaneOfView(EditorProgram& program) {
    constexpr float before = 0.2f, farAway = 0.001f; // of the distance
    const float usual = program.device.nearPlane;
    if (IsGameShown(program)) {
        return usual;
    }
    const EditorCamera& camera = CurrentEditor(program).camera;
    const float distance = CurrentScene(program).orbitAngles.distance;
    // An animated camera may look from elsewhere.
    const float seen = std::min(distance, Vec3Length(camera.cameraTarget - camera.cameraEye));
    return std::clamp(usual, farAway * seen, std::max(before * distance, farAway * seen));
}

PickRay CursorRay(EditorProgram& program) {
    return RayThroughPixel(program, {static_cast<float>(program.input.mouseX),
                                     static_cast<float>(program.input.mouseY)});
}

PickRay RayThroughPixel(EditorProgram& program, Vec2 pixel) {
    const Mat4& viewport = program.device.viewportMatrix;
    const Mat4& projection = program.device.projectionMatrix;
    const float x = (pixel.x - viewport[12]) / viewport[0];
    const float y = (pixel.y - viewport[13]) / viewport[5];
    Mat4 toWorld;
    Mat4Inverse(toWorld, program.device.viewMatrix);
    Mat4RotationPart(Mat4(toWorld), toWorld);
    const Vec3 eye = EyeOfView(program.device.viewMatrix);
    const Vec3 ray = Vec3{x / projection[0], y / projection[5], 1} * farPlaneOfViews;
    return {eye, eye + Transformed(ray, toWorld)};
}

Projector::Projector(const RenderDevice& device, const Mat4& world) {
    toView = PointsInView(device, world);
    Mat4Multiply(toPixels, device.projectionMatrix, device.viewportMatrix);
}

ScreenPoint Projector::operator()(const Vec3& point, float depthOffset) const {
    const Vec3 seen = toView(point);
    const Vec3 pixel = Transformed(seen, toPixels) * (1 / seen.z);
    const float depth = toPixels[10] + toPixels[14] / std::max(seen.z - depthOffset, seen.z / 2);
    return {.x = pixel.x, .y = pixel.y, .depth = depth, .distance = seen.z};
}

Vec3 Projector::Unscaled(const Vec3& point) const {
    const Vec3 seen = toView(point);
    const Vec3 pixel = Transformed(seen, toPixels);
    return {pixel.x, pixel.y, seen.z};
}

std::vector<int> PointsToMark(std::span<const ScreenPoint> points, float squareSide) {
    constexpr int few = 20000, cells = 1024; // along each side of the picture
    const int count = static_cast<int>(points.size());
    if (count <= few) {
        return SelectNumbers(count, [&](int i) { return points[i].distance > 0; });
    }
    const float cellsOfPixel = 2 / std::max(squareSide, 10.0f);
    const auto cellOf = [&](const ScreenPoint& point) {
        const float x = point.x * cellsOfPixel, y = point.y * cellsOfPixel;
        const bool isSeen = point.distance > 0 && x >= 0 && y >= 0 && x < cells && y < cells;
        return isSeen ? static_cast<int>(x) + cells * static_cast<int>(y) : -1;
    };
    std::vector<int> nearest(size_t{cells} * cells, -1);
    for (int i = 0; i < count; i++) {
        const int cell = cellOf(points[i]);
        if (cell >= 0 &&
            (nearest[cell] < 0 || points[i].distance < points[nearest[cell]].distance)) {
            nearest[cell] = i;
        }
    }
    std::erase(nearest, -1);
    return nearest;
}

void DrawViewIcon(RenderDevice& device, const ScreenPoint& point, const ViewIcon& icon) {
    if (!(point.distance > 0)) {
        return;
    }
    DrawStates states = device.drawStates;
    states.pipeline.depthTest = !icon.isAlwaysSeen;
    states.pipeline.depthWrite = false;
    if (states != device.drawStates) {
        Flush2DBatch(device);
        SetRenderState(device, renderDepth, icon.isAlwaysSeen ? depthOff : depthOn);
        SetRenderState(device, renderDepth, depthNoWrite);
    }
    SetRenderState(device, renderBlend, blendAlpha);
    SetCurrentTexture(device, icon.texture);
    const float top = icon.isUpsideDown ? 1 : 0;
    DrawQuad2DDepthAlpha(device, point.depth, 1, point.x - icon.side / 2,
                         point.y - (icon.standsOnPoint ? icon.side : icon.side / 2), icon.side,
                         icon.side, 0, top, 1, 1 - top, icon.colour.x, icon.colour.y, icon.colour.z,
                         icon.alpha);
}

void ResetViewStates(RenderDevice& device) {
    constexpr std::pair<int, int> states[] = {
        {renderFill, fillSolid},        {renderBlend, blendOff},  {renderLighting, 0},
        {renderDepth, depthOn},         {renderDepthBias, 0},     {renderCull, cullForget},
        {renderCull, cullBack},         {renderMultiTextureB, 0}, {renderMultiTextureA, 0},
        {renderAlphaTest, alphaTestOff}};
    Flush2DBatch(device);
    for (const auto& [type, value] : states) {
        SetRenderState(device, type, value);
    }
    SetCurrentEffectBuffer(device, nullptr);
    ResetWorldMatrix(device);
}
