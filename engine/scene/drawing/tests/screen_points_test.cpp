#include "engine/scene/drawing/screen_points.h"

#include <gtest/gtest.h>

#include "engine/render/render_device.h"

// An eye of a headset sees farther outwards, and may see the scene larger than it is.
TEST(ScreenPoints, SpheresAtTheEdgesOfAnEye) {
    RenderDevice device;
    device.eyeFrustum = {1.4f, 1, 1, 1};
    SetProjectionForSize(device, device.screenWidth, device.screenHeight);
    struct Case {
        float scale; // of the scene
        Vec3 centre;
        float radius;
        bool isSeen;
    };
    for (const Case& c : {Case{1, {-13.5f, 0, 10}, 0.1f, true},
                          {1, {-14.5f, 0, 10}, 0.1f, false},
                          {1, {10.5f, 0, 10}, 0.1f, false},
                          {1, {10.5f, 0, 10}, 1, true},
                          {4, {10.5f, 0, 10}, 1, true},
                          {4, {0, 0, -0.5f}, 1, true},
                          {0.25f, {12, 0, 10}, 1, false}}) {
        Mat4 view;
        view[0] = view[5] = view[10] = c.scale;
        SetViewMatrix(device, view);
        EXPECT_EQ(IsSphereInDeviceView(device, c.centre, c.radius), c.isSeen)
            << c.scale << ' ' << c.centre.x << ' ' << c.radius;
        // A length takes as many pixels, however large the scene is.
        EXPECT_NEAR(FindScreenPoint(device, {0, 0, 10}, {}).unitSize,
                    device.projectionDistance / 10, 0.01f);
    }
}

// A target is square, and is stretched to the shape of its view when it is shown.
TEST(ScreenPoints, LengthsInTargets) {
    RenderDevice device;
    SelectRenderTarget(device, firstRenderTargetId);
    for (const int width : {100, 200}) {
        SetProjectionForSize(device, width, 100);
        const ScreenPoint middle = FindScreenPoint(device, {0, 0, 10}, {}),
                          corner = FindScreenPoint(device, {1, 1, 10}, {});
        EXPECT_NEAR(middle.unitWidth, std::abs(corner.x - middle.x), 1e-3f);
        EXPECT_NEAR(middle.unitSize, std::abs(corner.y - middle.y), 1e-3f);
    }
}

// There floats are half a unit apart, but the points are whole numbers.
TEST(ScreenPoints, PointsWithMapCoordinatesAreSeenWhereOthersAre) {
    RenderDevice device;
    SetProjectionForSize(device, device.screenWidth, device.screenHeight);
    const Vec3 away = {3, -1, -4}, corner = {1, 0, 1};
    std::vector<ScreenPoint> seen;
    for (const Vec3& place : {Vec3(), Vec3{457812, 0, 5428340}}) {
        Mat4 view;
        Mat4LookAlong(view, place + away, -away, 0);
        TellEyeOfView(device, view, place + away);
        SetViewMatrix(device, view);
        seen.push_back(FindScreenPoint(device, place + corner, {}));
    }
    EXPECT_NEAR(seen[1].x, seen[0].x, 0.1f);
    EXPECT_NEAR(seen[1].y, seen[0].y, 0.1f);
    EXPECT_NEAR(seen[1].distance, seen[0].distance, 0.001f);
}
