#include "engine/scene/drawing/light_passes.h"

#include "engine/image/png.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/tests/drawing_test.h"

namespace {

class LightPasses : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        device.renderTargetsEnabled = true;
        scene.ambient2 = scene.ambient = {0.1f, 0.1f, 0.1f, 1};
    }

    // Ground in the sun and in the light of two lamps, a house and two blocks.
    void BuildYard() {
        AddWorldCube(exteriorStatus, {0, 50, 0}, 100);
        AddWorldCube(solidStatus, {5, -2, 4}, 4);
        scene.worldObjects[0]->lightSlots[0] = daylightNumber;
        AddLamp({-4, -6, -2}, {1, 0.3f, 0}, 1, 40);
        AddLamp({2, -4, -6}, {0, 0.3f, 1}, 1, 40);
        for (const Vec3& place : {Vec3{-4, -1, 2}, Vec3{0, -2.5f, -2}}) {
            scene.addedObjects[AddAddedCube(place, 2)]->status2 = 2;
        }
        scene.lightDirection = {0.48f, 0.8f, 0.36f};
        scene.lightColor = {0.4f, 0.4f, 0.4f};
    }

    void DrawFrame(int method, bool shadowsOn) {
        PrepareFrame();
        ClearTarget(device, 0, 0, 0, 1);
        ScenePass pass(state, scene);
        pass.method = method;
        pass.purpose = DrawPurpose::Ambient;
        SetPassStates(pass);
        DrawSceneContents(pass);
        DrawFrameLights(pass, shadowsOn);
    }
};

} // namespace

TEST_F(LightPasses, Look) {
    ASSERT_TRUE(CreateOrResizeDevice(device, 480, 360)) << device.error;
    BeginFrame(device);
    UseMethod(3);
    BuildYard();
    LookAt({0, -9, -12}, {0, 0, 0});
    for (int method = 0; method < 4; method++) {
        for (int shadows = 0; shadows < 2; shadows++) {
            DrawFrame(method, shadows == 1);
            ImageBuffer image;
            EXPECT_TRUE(ReadTarget(device, CurrentTarget(device), image));
            EXPECT_TRUE(SavePngRgba(
                "/tmp/dl-" + std::to_string(method) + "-" + std::to_string(shadows) + ".png", image,
                1));
        }
    }
}
