#include "engine/scene/drawing/environment_views.h"

#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/tests/drawing_test.h"

using EnvironmentViews = DrawingTest;

// A ball of glass between the camera and a green block sees both sides, also what the camera
// doesn't; afterwards the camera's view is as it was.
TEST_F(EnvironmentViews, ObjectSeesWhatTheCameraDoesNot) {
    device.renderTargetsEnabled = true;
    UseMethod(0);
    MakeTexture(5, {0, 255, 0, 255});
    scene.ambient2 = {0.5f, 0.5f, 0.5f, 1};
    AddWorldCube(roomStatus, {0, 0, 0}, 30);
    AddWorldCube(roomStatus, {100, 0, 0}, 30);
    const int glass = AddAddedCube({0, 0, 5}, 1);
    const int behind = AddAddedCube({0, 0, -5}, 4);
    for (DrawRange& range : scene.addedStates[behind].buffer->drawRanges) {
        range.texture = 5;
    }
    ASSERT_TRUE(CreateRenderTarget(device, 0, 32, 32));
    LookAt({0, 0, 0}, {0, 0, 1});
    PrepareFrame();
    ASSERT_FALSE(scene.addedStates[behind].inView);
    scene.worldStates[1].connectedMark = true;

    ScenePass pass(state, scene);
    const Mat4 view = EffectViewProjection(device);
    const auto middle = [&] {
        DrawAddedObjectEnvironment(pass, scene, glass);
        EXPECT_EQ(device.currentTargetId, screenTargetId);
        EXPECT_EQ(EffectViewProjection(device), view);
        const DeviceScope scope(device);
        SetRenderState(device, renderTarget, scene.envMapTarget);
        return At(16, 16);
    };
    EXPECT_EQ(middle(), (Pixel{0, 128, 0, 255}));
    scene.addedStates[behind].visible = false;
    EXPECT_EQ(middle(), (Pixel{128, 128, 128, 255}));
    EXPECT_FALSE(scene.addedStates[behind].inView);
    EXPECT_TRUE(scene.worldStates[1].connectedMark);
    EXPECT_TRUE(scene.drawEachEnviro);
}
