#include "engine/scene/drawing/script_shadows.h"

#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/tests/drawing_test.h"

using ScriptShadows = DrawingTest;

// The eye looks straight down at the ground and a block that floats over it, with light from the
// left. What scripts draw then is dark behind the block.
TEST_F(ScriptShadows, ReadyForDraws) {
    device.renderTargetsEnabled = true;
    UseMethod(2);
    AddWorldCube(exteriorStatus, {0, 50, 0}, 100);
    AddAddedCube({0, -4, 0}, 2);
    LookAt({0, -8, 0}, {0, 0, 0});
    PrepareFrame();
    SetLight(device, 5, {-4, -12, 0}, 0, 1, 0, 0.05f, 100);
    for (const int method : {1, 2}) {
        scene.shadersMethod[2] = method;
        for (const bool isSun : {false, true}) {
            SCOPED_TRACE(testing::Message() << "method " << method << ", sun " << isSun);
            const auto render = [&](const ScriptShadowOptions& options) {
                ClearTarget(device, 0, 0, 0, 1);
                const bool hasShadows = isSun ? RenderDirectionalLightShadows(
                                                    state, scene, {1, 1, 0}, {0, 1, 0}, options)
                                              : RenderPointLightShadows(state, scene, 5, options);
                ScenePass pass(state, scene);
                pass.purpose = DrawPurpose::Light;
                pass.reach = LightReach::Distance;
                pass.light = state.scriptLight.get();
                const SceneContents ground = {.added = false};
                DrawSceneContents(pass, ground);
                return hasShadows;
            };
            EXPECT_TRUE(render({.details = 2}));
            EXPECT_GT(At(10, 32)[1], 100);
            EXPECT_EQ(At(45, 32)[1], 0);
            EXPECT_FALSE(render({.castShadows = false}));
            EXPECT_GT(At(45, 32)[1], 100);
        }
    }
    EXPECT_FALSE(RenderPointLightShadows(state, scene, deviceLightCount, {}));
}
