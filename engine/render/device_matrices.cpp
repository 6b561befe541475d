#include "engine/render/device_matrices.h"

#include <algorithm>
#include <cmath>

#include "engine/render/quad_states.h"
#include "engine/render/render_device.h"

namespace {

bool IsScreenCurrent(const RenderDevice& device) {
    return GetRenderState(device, cachedTarget) == screenTargetId;
}

// Effects see y downwards.
Mat4 TurnedView(const Mat4& view) {
    Mat4 turned = view;
    for (const int element : {1, 5, 9, 13}) {
        turned[element] = -turned[element];
    }
    return turned;
}

void UseProjection(RenderDevice& device, const Mat4& projection) {
    FlushLineBatch(device);
    Mat4Identity(device.effectWorld);
    Mat4Identity(device.effectView);
    device.projectionMatrix = projection;
    device.effectProjection = device.projectionMatrix;
    device.matricesVersion++;
}

void SetPerspective(RenderDevice& device, float fovRadians, float aspect) {
    Mat4 projection;
    BuildPerspective(projection, fovRadians, aspect, device.nearPlane, device.farPlane);
    UseProjection(device, projection);
}

Mat4 ProjectionOfEye(const std::array<float, 4>& frustum, float nearPlane, float farPlane) {
    const auto [left, right, up, down] = frustum;
    const float wide = left + right, high = up + down;
    const float depth = farPlane / (farPlane - nearPlane);
    return {{2 / wide, 0, 0, 0, 0, 2 / high, 0, 0, (left - right) / wide, (down - up) / high, depth,
             1, 0, 0, -nearPlane * depth, 0}};
}

float FovOfHeight(const RenderDevice& device, int height) {
    return static_cast<float>(2 * std::atan(height / (2.0 * device.projectionDistance)));
}

// Targets, too, show what the eye sees, unless they got a projectionDistance of their own.
bool SeesLikeEye(const RenderDevice& device) {
    if (!device.eyeFrustum || IsScreenCurrent(device)) {
        return device.eyeFrustum.has_value();
    }
    const auto [left, right, up, down] = *device.eyeFrustum;
    const float distance = static_cast<float>(device.screenHeight) / (up + down);
    return std::abs(device.projectionDistance - distance) < 0.01f;
}

// The usual view of the whole screen.
void SetScreenPerspective(RenderDevice& device, int height, float aspect) {
    if (SeesLikeEye(device)) {
        UseProjection(device,
                      ProjectionOfEye(*device.eyeFrustum, device.nearPlane, device.farPlane));
        // Eyes see farther down than up, and the view's y points down where the effects' points up.
        device.projectionMatrix[9] *= -1;
    } else {
        SetPerspective(device, FovOfHeight(device, height), aspect);
    }
}

// Render targets can be square pictures of a wide view.
float TargetAspect(const RenderDevice& device, float width, float height) {
    const bool isSquare =
        !IsTargetScreen(device) && GetRenderState(device, cachedSquareTargets) == 0;
    return isSquare || !(height > 0) ? 1 : width / height;
}

using ExactPoint = std::array<double, 3>;

ExactPoint ExactTimes(const ExactPoint& p, const Mat4& m) {
    ExactPoint product;
    for (int column = 0; column < 3; column++) {
        product[column] = p[0] * m[column] + p[1] * m[4 + column] + p[2] * m[8 + column];
    }
    return product;
}

// The view of places that are counted from this point.
Mat4 ViewFrom(const Vec3& point, const ExactPoint& eye, const Mat4& view) {
    const ExactPoint moved =
        ExactTimes({point.x - eye[0], point.y - eye[1], point.z - eye[2]}, view);
    Mat4 result = view;
    for (int i = 0; i < 3; i++) {
        result[12 + i] = static_cast<float>(moved[i]);
    }
    return result;
}

// As it was told, else this place.
ExactPoint ExactEye(const RenderDevice& device, const Mat4& view, const Vec3& eye) {
    const auto told = std::ranges::find(device.toldEyes, view, &RenderDevice::ToldEye::view);
    return told != device.toldEyes.end() ? told->eye : ExactPoint{eye.x, eye.y, eye.z};
}

Mat4 MovedTo(const Mat4& placement, const Vec3& move) {
    Mat4 moved = placement;
    moved[12] += move.x;
    moved[13] += move.y;
    moved[14] += move.z;
    return moved;
}

// What the effects' view shows at this place of the picture, at depth 1.
Vec3 SeenAt(const RenderDevice& device, Vec2 place) {
    const Mat4& projection = device.effectProjection;
    return {(place.x - projection[8]) / projection[0], (-place.y - projection[9]) / projection[5],
            1};
}

Vec3 Unproject(const RenderDevice& device, Vec2 place) {
    Mat4 inverse;
    Mat4Inverse(inverse, device.effectView);
    return Transformed(SeenAt(device, place), inverse);
}

Vec2 PlaceOnScreen(const RenderDevice& device, float x, float y) {
    return {2 * x / static_cast<float>(device.screenWidth) - 1,
            2 * y / static_cast<float>(device.screenHeight) - 1};
}

Vec2 PlaceInViewport(const RenderDevice& device, float x, float y, int width, int height) {
    const float margins = 2 * device.viewportMargin;
    return {(2 * x + margins) / (static_cast<float>(width) + margins) - 1,
            2 * y / static_cast<float>(height) - 1};
}

} // namespace

void SetViewMatrix(RenderDevice& device, const Mat4& view) {
    FlushLineBatch(device);
    device.viewMatrix = view;
    device.effectView = TurnedView(view);
    device.matricesVersion++;
}

void SetWorldMatrix(RenderDevice& device, const Mat4& world) {
    FlushLineBatch(device);
    device.worldMatrix = world;
    Mat4Multiply(device.effectWorld, device.worldMatrix, device.reflectionMatrix);
}

void ResetWorldMatrix(RenderDevice& device) {
    SetWorldMatrix(device, Mat4());
}

void SetReflectionMatrix(RenderDevice& device, const Mat4& reflection) {
    device.reflectionMatrix = reflection;
}

bool HasMapCoordinates(const Vec3& place) {
    constexpr float coarse = 1 << 16; // from here on, floats are 1 / 128 apart
    return std::max({std::abs(place.x), std::abs(place.y), std::abs(place.z)}) >= coarse;
}

void TellEyeOfView(RenderDevice& device, const Mat4& view, const Vec3& eye, const Vec3& offset) {
    constexpr float rounding = 1.0f / (1 << 21); // of a place that went through a view
    const Vec3 seen = EyeOfView(view);
    if (!HasMapCoordinates(seen) ||
        !(Vec3Length(eye + offset - seen) < rounding * Vec3Length(seen))) {
        return; // near enough as it is, or not the eye of this view
    }
    const ExactPoint exact = {double{eye.x} + offset.x, double{eye.y} + offset.y,
                              double{eye.z} + offset.z};
    const auto told = std::ranges::find(device.toldEyes, view, &RenderDevice::ToldEye::view);
    if (told != device.toldEyes.end()) {
        told->eye = exact;
    } else {
        device.toldEyes[device.nextToldEye++ % device.toldEyes.size()] = {view, exact};
    }
    device.matricesVersion++;
}

Vec3 OffsetOfEye(const RenderDevice& device, const Mat4& view, const Vec3& eye) {
    if (!HasMapCoordinates(eye)) {
        return {};
    }
    const ExactPoint exact = ExactEye(device, view, eye);
    return {static_cast<float>(exact[0] - eye.x), static_cast<float>(exact[1] - eye.y),
            static_cast<float>(exact[2] - eye.z)};
}

void ComputeViewProjection(const RenderDevice& device, Mat4& out) {
    Mat4Multiply(out, TurnedView(device.viewMatrix), device.effectProjection);
}

const Mat4& EffectViewProjection(RenderDevice& device) {
    if (device.viewProjectionVersion != device.matricesVersion) {
        device.viewProjectionVersion = device.matricesVersion;
        // Moves in large steps, as what an effect draws may depend on the place.
        constexpr float step = 1024;
        const Vec3 eye = EyeOfView(device.effectView);
        const bool isFar = HasMapCoordinates(eye);
        const auto stepped = [&](float x) { return isFar ? std::round(x / step) * step : 0; };
        device.effectCentre = {stepped(eye.x), stepped(eye.y), stepped(eye.z)};
        Mat4Multiply(device.effectViewProjection,
                     isFar ? ViewFrom(device.effectCentre,
                                      ExactEye(device, TurnedView(device.effectView), eye),
                                      device.effectView)
                           : device.effectView,
                     device.effectProjection);
    }
    return device.effectViewProjection;
}

const Vec3& EffectCentre(RenderDevice& device) {
    EffectViewProjection(device);
    return device.effectCentre;
}

Mat4 ToEffectPlaces(RenderDevice& device, const Mat4& toWorld) {
    return MovedTo(toWorld, -EffectCentre(device));
}

Mat4 MirrorOfEffects(RenderDevice& device, const Mat4& worldToWorld) {
    const Vec3& centre = EffectCentre(device);
    const ExactPoint turned = ExactTimes({centre.x, centre.y, centre.z}, worldToWorld);
    Mat4 result = worldToWorld;
    result[12] = static_cast<float>(turned[0] + worldToWorld[12] - centre.x);
    result[13] = static_cast<float>(turned[1] + worldToWorld[13] - centre.y);
    result[14] = static_cast<float>(turned[2] + worldToWorld[14] - centre.z);
    return result;
}

Mat4 FromEffectPlaces(RenderDevice& device, const OtherView& view) {
    const Vec3 move = EffectCentre(device) - view.centre;
    if (move == Vec3()) {
        return view.matrix;
    }
    Mat4 result;
    return Mat4Multiply(result, MovedTo({}, move), view.matrix);
}

Mat4 PlaceInPicture(RenderDevice& device, const Mat4& toWorld) {
    Mat4 result;
    return Mat4Multiply(result, ToEffectPlaces(device, toWorld), EffectViewProjection(device));
}

Mat4 PlaceInView(const RenderDevice& device, const Mat4& toWorld) {
    const Vec3 eye = EyeOfView(device.viewMatrix);
    Mat4 result;
    return HasMapCoordinates(eye)
               ? Mat4Multiply(
                     result, MovedTo(toWorld, -eye),
                     ViewFrom(eye, ExactEye(device, device.viewMatrix, eye), device.viewMatrix))
               : Mat4Multiply(result, toWorld, device.viewMatrix);
}

Vec3 EyeOfView(const Mat4& view) {
    // By Cramer's rule, in double precision.
    const auto row = [&view](int i) {
        return ExactPoint{view[4 * i], view[4 * i + 1], view[4 * i + 2]};
    };
    const auto volume = [](const ExactPoint& a, const ExactPoint& b, const ExactPoint& c) {
        return a[0] * (b[1] * c[2] - b[2] * c[1]) - a[1] * (b[0] * c[2] - b[2] * c[0]) +
               a[2] * (b[0] * c[1] - b[1] * c[0]);
    };
    const ExactPoint x = row(0), y = row(1), z = row(2), move = row(3);
    const double whole = -volume(x, y, z);
    return {static_cast<float>(volume(move, y, z) / whole),
            static_cast<float>(volume(x, move, z) / whole),
            static_cast<float>(volume(x, y, move) / whole)};
}

void BuildPerspective(Mat4& out, float fovRadians, float aspect, float nearPlane, float farPlane) {
    const float scale = 1 / std::tan(fovRadians / 2);
    const float depth = farPlane / (farPlane - nearPlane);
    out = {{scale / aspect, 0, 0, 0, 0, scale, 0, 0, 0, 0, depth, 1, 0, 0, -nearPlane * depth, 0}};
}

void SetPerspectiveFov(RenderDevice& device, float fovDegrees, float aspect) {
    SetPerspective(device, fovDegrees * degreesToRadians, aspect);
}

void SetProjectionFov(RenderDevice& device, float fovDegrees) {
    const float aspect = TargetAspect(device, static_cast<float>(device.screenWidth),
                                      static_cast<float>(device.screenHeight));
    SetPerspective(device, fovDegrees * degreesToRadians, aspect);
}

void SetProjectionForSize(RenderDevice& device, int width, int height) {
    FinishScopedQuads(device);
    float wide = static_cast<float>(width);
    if (IsScreenCurrent(device)) {
        device.projectionWidth = width;
        device.projectionHeight = height;
        wide += std::trunc(2 * device.viewportMargin);
    }
    SetScreenPerspective(device, height, TargetAspect(device, wide, static_cast<float>(height)));
    if (IsTargetScreen(device)) {
        Build2DProjection(device.batch2D.projection2D, wide, static_cast<float>(height));
    }
}

void UpdateProjection(RenderDevice& device) {
    if (IsScreenCurrent(device)) {
        device.projectionWidth = device.projectionHeight = -1;
    }
    const float aspect = TargetAspect(device, static_cast<float>(device.screenWidth),
                                      static_cast<float>(device.screenHeight));
    SetScreenPerspective(device, device.screenHeight, aspect);
}

void SetOrthoProjection(RenderDevice& device, float width, float height) {
    FlushLineBatch(device);
    const float depth = device.farPlane - device.nearPlane;
    device.projectionMatrix = {{2 / width, 0, 0, 0, 0, 2 / height, 0, 0, 0, 0, 1 / depth, 0, 0, 0,
                                -device.nearPlane / depth, 1}};
    device.effectProjection = device.projectionMatrix;
    device.matricesVersion++;
}

void SetViewport(RenderDevice& device, int left, int top, int right, int bottom) {
    if (device.eyeFrustum && IsScreenCurrent(device)) { // an eye always sees its whole picture
        left = top = 0;
        right = device.screenWidth;
        bottom = device.screenHeight;
    }
    constexpr int farthest = 1 << 20; // scripts may pass any number
    for (int* edge : {&left, &top, &right, &bottom}) {
        *edge = std::clamp(*edge, -farthest, farthest);
    }
    FinishScopedQuads(device);
    FlushLineBatch(device);
    const int margin =
        IsScreenCurrent(device) ? static_cast<int>(std::trunc(device.viewportMargin)) : 0;
    device.clipRect = {left - margin, top, right + margin, bottom};
    const auto width = static_cast<float>(right - left + 2 * margin);
    const auto height = static_cast<float>(bottom - top);
    device.viewport = {static_cast<float>(left - margin), static_cast<float>(top), width, height};
    device.scissor = {left, top, right + margin - left, bottom - top};
    device.activeViewport = device.viewport;
    device.activeScissor = device.scissor;
    Build2DProjection(device.batch2D.projection2D, width, height);
    BuildViewportMatrix(device.viewportMatrix, device.viewport);
}

void ResetViewport(RenderDevice& device) {
    SetViewport(device, 0, 0, device.screenWidth, device.screenHeight);
}

void BuildViewportMatrix(Mat4& out, const GpuViewport& viewport) {
    out = Mat4();
    out[0] = viewport.width / 2;
    out[5] = viewport.height / 2;
    out[10] = viewport.maxDepth - viewport.minDepth;
    out[12] = viewport.x + viewport.width / 2;
    out[13] = viewport.y + viewport.height / 2;
    out[14] = viewport.minDepth;
}

void Build2DProjection(Mat4& out, float width, float height) {
    out = Mat4();
    out[0] = width > 0 ? 2 / width : 0;
    out[5] = height > 0 ? -2 / height : 0;
}

Vec3 UnprojectScreenPoint(const RenderDevice& device, float x, float y) {
    return Unproject(device, PlaceOnScreen(device, x, y));
}

Vec3 UnprojectViewportPoint(const RenderDevice& device, float x, float y, int width, int height) {
    return Unproject(device, PlaceInViewport(device, x, y, width, height));
}

Vec3 RayThroughViewport(const RenderDevice& device, float x, float y, int width, int height) {
    Mat4 turn, inverse;
    Mat4Inverse(inverse, Mat4RotationPart(device.effectView, turn));
    return Transformed(SeenAt(device, PlaceInViewport(device, x, y, width, height)), inverse);
}

std::array<Vec3, 5> ViewFrustumCorners(const RenderDevice& device) {
    Mat4 inverse;
    Mat4Inverse(inverse, device.viewMatrix);
    const Mat4& projection = device.projectionMatrix;
    const float left = (-1 - projection[8]) / projection[0];
    const float right = (1 - projection[8]) / projection[0];
    const float top = (-1 - projection[9]) / projection[5];
    const float bottom = (1 - projection[9]) / projection[5];
    std::array<Vec3, 5> corners = {
        {{0, 0, 0}, {left, top, 1}, {right, top, 1}, {right, bottom, 1}, {left, bottom, 1}}};
    for (Vec3& corner : corners) {
        const Vec3 seen = corner;
        TransformPointByMatrix(corner, seen, inverse);
    }
    return corners;
}
