#include "engine/game/sky_dome.h"

#include "engine/render/builtin_textures.h"
#include "engine/render/device_matrices.h"
#include "engine/render/tests/device_test.h"

// By day the sky is its picture, wherever one stands; at night only the stars of its blue parts are
// left.
TEST_F(DeviceTest, SkyTurnsToNight) {
    constexpr int picture = 7;
    EnsureBuiltInTextures(device);
    MakeTexture(picture, {40, 90, 200, 255});
    SetProjectionForSize(device, 64, 64);
    SkyDome dome;
    for (const float distance : {0.0f, 5000.0f}) {
        SCOPED_TRACE(distance);
        Mat4 view;
        Mat4Translate(view, 0, 0, -distance);
        SetViewMatrix(device, view);
        ClearTargetBlack(device);
        DrawSkyDome(device, dome, {}, picture);
        EXPECT_NEAR(At(32, 20)[2], 200, 1);
        ClearTargetBlack(device);
        DrawSkyDome(device, dome, {.night = 1}, picture);
        int dark = 0;
        for (int x = 20; x < 44; x++) {
            dark += At(x, 20)[2] < 10 ? 1 : 0;
        }
        EXPECT_GT(dark, 12);
    }
}
