#include "engine/scene/drawing/daylight_glow.h"

#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/tests/drawing_test.h"

namespace {

class Glows : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        UseMethod(0);
        MakeTexture(1022, {255, 255, 255, 255});
        LookAt({0, 0, 0}, {0, 0, 1});
        scene.lightDirection = {0, 0, -1};
        scene.lightColor = {0.5f, 0, 0};
        device.projectionDistance = 32;
        scene.dayLightScale = 64.0f / 1920;
    }
};

} // namespace

// The sun is drawn twice, half sizes 20.48 and 102.4 pixels.
TEST_F(Glows, SunIsHidden) {
    DrawDayLightToScreen(scene);
    EXPECT_NEAR(At(32, 32)[0], 255, 1);
    EXPECT_NEAR(At(10, 32)[0], 128, 1);

    ClearTarget(device, 0, 0, 0, 1);
    DrawDayLightVectorGlow(scene, {0, 0, -5}); // behind the eye
    EXPECT_EQ(At(32, 32)[0], 0);

    AddWorldCube(solidStatus, {5, 0, 10}, 10);
    PrepareFrame();
    ScenePass pass(state, scene);
    pass.purpose = DrawPurpose::Ambient;
    SetPassStates(pass);
    DrawSceneContents(pass);
    const int wall = At(34, 32)[0];
    scene.dayLightScale = 1;
    DrawDayLightVectorGlow(scene, {0, 0, 5});
    EXPECT_NEAR(At(30, 32)[0], 128, 1);
    EXPECT_EQ(At(34, 32)[0], wall);
}
