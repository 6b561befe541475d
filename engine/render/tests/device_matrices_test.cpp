#include <gtest/gtest.h>

#include <cmath>

#include "engine/render/render_device.h"

namespace {

// A device without GPU is enough for matrices.
struct DeviceMatrices : ::testing::Test {
    RenderDevice device;

    void SetUp() override {
        device.screenWidth = 800;
        device.screenHeight = 600;
    }

    // Where a point of the world is seen, in pixels.
    Vec2 Seen(const Vec3& point) {
        const Mat4& matrix = EffectViewProjection(device);
        Vec3 clip;
        TransformPointByMatrix(clip, point, matrix);
        const float w =
            point.x * matrix[3] + point.y * matrix[7] + point.z * matrix[11] + matrix[15];
        return {400 + 400 * clip.x / w, 300 - 300 * clip.y / w};
    }
};

} // namespace

TEST_F(DeviceMatrices, ViewportOfTheScreenHasMargins) {
    device.viewportMargin = 240;
    SetViewport(device, 0, 0, 800, 600);
    EXPECT_EQ(device.activeViewport, (GpuViewport{-240, 0, 1280, 600}));
    EXPECT_EQ(device.activeScissor, (GpuRect{0, 0, 1040, 600}));
    EXPECT_EQ(device.clipRect, (ScreenRect{-240, 0, 1040, 600}));
    EXPECT_EQ(device.batch2D.projection2D[0], 2.0f / 1280);
    EXPECT_EQ(device.viewportMatrix[12], 400);

    SelectRenderTarget(device, firstRenderTargetId);
    SetViewport(device, 10, 20, 110, 220);
    EXPECT_EQ(device.activeViewport, (GpuViewport{10, 20, 100, 200}));
    EXPECT_EQ(device.activeScissor, (GpuRect{10, 20, 100, 200}));
}

TEST_F(DeviceMatrices, Projections) {
    device.projectionDistance = 300; // half the height: 45 degrees to each side
    SetProjectionForSize(device, 800, 600);
    EXPECT_NEAR(device.effectProjection[5], 1, 1e-6);
    EXPECT_NEAR(device.effectProjection[0], 0.75, 1e-6);
    EXPECT_EQ(device.projectionWidth, 800);
    const auto depthAt = [this](float z) {
        const Mat4& m = device.effectProjection;
        return (z * m[10] + m[14]) / (z * m[11] + m[15]);
    };
    EXPECT_NEAR(depthAt(device.nearPlane), 0, 1e-6);
    EXPECT_NEAR(depthAt(device.farPlane), 1, 1e-6);
    SetOrthoProjection(device, 80, 60);
    EXPECT_NEAR(depthAt(device.nearPlane), 0, 1e-6);
    EXPECT_NEAR(depthAt(device.farPlane), 1, 1e-6);

    // Into a render target: the screen's proportions, or a square.
    SelectRenderTarget(device, firstRenderTargetId);
    UpdateProjection(device);
    EXPECT_NEAR(device.effectProjection[0], 0.75, 1e-6);
    SetRenderState(device, renderTargetSetup, 0x25);
    UpdateProjection(device);
    EXPECT_NEAR(device.effectProjection[0], 1, 1e-6);
}

TEST_F(DeviceMatrices, ProjectionsResetWhatEffectsSee) {
    Mat4 moved;
    Mat4Translate(moved, 1, 2, 3);
    SetViewMatrix(device, moved);
    SetWorldMatrix(device, moved);
    UpdateProjection(device);
    EXPECT_EQ(device.effectWorld, Mat4());
    EXPECT_EQ(device.effectView, Mat4());
    EXPECT_EQ(device.viewMatrix, moved);
    Mat4 viewProjection;
    ComputeViewProjection(device, viewProjection);
    SetViewMatrix(device, moved);
    EXPECT_EQ(viewProjection, EffectViewProjection(device));
    SetReflectionMatrix(device, moved);
    SetWorldMatrix(device, moved);
    EXPECT_EQ(device.effectWorld[14], 6);
}

// Floats can't hold tenths at map coordinates. A ray through the pixel that shows a corner meets
// it.
TEST_F(DeviceMatrices, ThingsAtMapCoordinatesAreDrawnWhereRaysMeetThem) {
    const Vec3 place = {457812, 0, 5428340}, corner = {5, -5, 5};
    Mat4 world;
    Mat4TranslateVec(world, place);
    SetProjectionFov(device, 70);
    for (int yaw = 0; yaw < 360; yaw += 20) {
        SCOPED_TRACE(yaw);
        const float radians = static_cast<float>(yaw) * degreesToRadians;
        const Vec3 away = {30 * std::sin(radians), -10, 30 * std::cos(radians)};
        Mat4 view;
        Mat4LookAlong(view, place + away, -away, 0);
        SetViewMatrix(device, view);

        const Mat4 m = PlaceInPicture(device, world);
        const float w = corner.x * m[3] + corner.y * m[7] + corner.z * m[11] + m[15];
        const Vec3 seen = Transformed(corner, m) * (1 / w);
        EXPECT_GT(seen.z, 0);
        EXPECT_LT(seen.z, 1);
        Vec3 ray = RayThroughViewport(device, 400 + 400 * seen.x, 300 - 300 * seen.y, 800, 600);
        Vec3 way = place + corner - EyeOfView(view);
        Vec3Normalize(ray);
        Vec3Normalize(way);
        EXPECT_LT(Vec3Length(ray - way), 1e-4f);
    }
}

// What is unprojected is seen at the same pixel again, also by an eye that doesn't look through the
// middle of its picture.
TEST_F(DeviceMatrices, UnprojectedPointsAreSeenWhereTheyWere) {
    SetProjectionFov(device, 70);
    for (const bool isEye : {false, true}) {
        SCOPED_TRACE(isEye);
        if (isEye) {
            device.eyeFrustum = {1.2f, 0.9f, 0.8f, 1.1f};
            SetProjectionForSize(device, 800, 600);
        }
        Mat4 view;
        Mat4RotateEulerDegrees(view, 20, 30, 40);
        Mat4Translate(view, 1, -2, 3);
        SetViewMatrix(device, view);
        for (const Vec2 pixel : {Vec2{400, 300}, Vec2{0, 0}, Vec2{777, 55}}) {
            for (const Vec3& point : {UnprojectScreenPoint(device, pixel.x, pixel.y),
                                      UnprojectViewportPoint(device, pixel.x, pixel.y, 800, 600)}) {
                EXPECT_NEAR(Seen(point).x, pixel.x, 0.01);
                EXPECT_NEAR(Seen(point).y, pixel.y, 0.01);
            }
        }
        // The corner with the smallest x and y lies at the upper left: up is -y.
        const std::array<Vec3, 5> corners = ViewFrustumCorners(device);
        const Vec2 expected[] = {{0, 0}, {800, 0}, {800, 600}, {0, 600}};
        for (int i = 0; i < 4; i++) {
            EXPECT_NEAR(Seen(corners[i + 1]).x, expected[i].x, 0.01);
            EXPECT_NEAR(Seen(corners[i + 1]).y, expected[i].y, 0.01);
        }
    }
}

// A minimised window has no height.
TEST_F(DeviceMatrices, EmptyViewsGiveNumbers) {
    device.screenHeight = 0;
    SetProjectionFov(device, 60);
    SetViewport(device, 0, 0, 0, 0);
    for (const float element : device.effectProjection.m) {
        EXPECT_TRUE(std::isfinite(element));
    }
    for (const float element : device.batch2D.projection2D.m) {
        EXPECT_TRUE(std::isfinite(element));
    }
}
