#include "engine/render/lights.h"

#include <gtest/gtest.h>

#include "engine/render/render_device.h"

TEST(Lights, OnlyEnabledOnesAreNear) {
    RenderDevice device;
    const Vec3 origin;
    EXPECT_EQ(NearestLight(device, origin), -1);
    const float places[] = {9, 2, 5, -2};
    for (int i = 0; i < 4; i++) {
        SetLight(device, i, {places[i], 0, 0}, 1, 1, 1, 1, 100);
        SetLight(device, 64 + i, {0, 0, 0}, 1, 1, 1, 1, 100);
    }
    EXPECT_EQ(NearestLight(device, origin), -1);
    for (const int light : {64, 3, 0, 3, 1, 2, -1, deviceLightCount}) {
        EnableLight(device, light);
    }
    EXPECT_EQ(device.activeLights, (std::vector{0, 1, 2, 3, 64}));
    EXPECT_EQ(NearestLight(device, origin), 1); // as near as light 3; 64 and above don't count
    EXPECT_EQ(NearestLightExcept(device, 1, origin), 3);
    DisableLight(device, 1);
    DisableLight(device, 3);
    EXPECT_EQ(NearestLight(device, origin), 2);
}

TEST(Lights, Contribution) {
    RenderDevice device;
    SetLight(device, 0, {0, 0, 2}, 1, 0.5f, 0, 0.25f, 4);
    SetLight(device, 1, {0, 0, 2}, 1, 1, 1, 0, 4); // no attenuation
    struct Case {
        int light;
        Vec3 point;
        Vec3 normal;
        Vec3 expected;
    };
    const Case cases[] = {{0, {0, 0, 0}, {0, 0, 3}, {2, 1, 0}}, // 1 / (2 * 0.25)
                          {0, {0, 0, 0}, {0, 4, 3}, {1.2f, 0.6f, 0}},
                          {0, {0, 0, 0}, {0, 0, -1}, {}},
                          {0, {0, 0, -3}, {0, 0, 1}, {}}, // too far away
                          {0, {0, 0, 2}, {0, 0, 1}, {}},
                          {0, {0, 0, 0}, {0, 0, 0}, {}},
                          {1, {0, 0, 0}, {0, 0, 1}, {}},
                          {-1, {0, 0, 0}, {0, 0, 1}, {}}};
    for (const Case& c : cases) {
        Vec3 color;
        LightContributionAt(device, c.light, c.point, c.normal, color.x, color.y, color.z);
        EXPECT_NEAR(Vec3Length(color - c.expected), 0, 1e-6) << FormatVec3Debug(color);
    }
}

TEST(Lights, DirectionsHaveUnitLength) {
    RenderDevice device;
    SetLightDirection(device, 667, {0, 0, 2}, 1, 1, 1);
    EXPECT_EQ(device.lights[667].position, (Vec3{0, 0, 1}));
    EXPECT_TRUE(device.lights[667].directional);
    SetLight(device, 667, {0, 0, 2}, 1, 1, 1, 1, 1);
    EXPECT_FALSE(device.lights[667].directional);
}
