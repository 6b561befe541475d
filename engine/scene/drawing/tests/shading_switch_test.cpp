#include "engine/scene/drawing/shading_switch.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/render/render_device.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/tests/scene_fixture.h"

using testing::ElementsAre;

TEST(ShadingSwitch, OfEachPass) {
    SceneRecord scene;
    SetDynamicShadersMethod(scene, 2);
    EXPECT_THAT(scene.shadersMethod, ElementsAre(0, 0, 2));
    SetDynamicShadersMethod(scene, 0);
    EXPECT_THAT(scene.shadersMethod, ElementsAre(0, 0, 0));
    SetShadersMethod(scene, 1);
    SetInteriorShadersMethod(scene, 3);
    EXPECT_THAT(scene.shadersMethod, ElementsAre(1, 3, 1));
    for (const int wild : {-1, 4}) {
        SetShadersMethod(scene, wild);
        SetDynamicShadersMethod(scene, wild);
        EXPECT_THAT(scene.shadersMethod, ElementsAre(1, 3, 1));
    }
}

TEST(ShadingSwitch, OfScenesInside) {
    SceneRecord scene;
    SecondaryScene secondary;
    secondary.scene = std::make_shared<SceneRecord>();
    RegisterSecondaryScene(scene, secondary);
    const auto effect = std::make_shared<VertexBuffer>();
    scene.effectSet.effects[9] = effect;

    // Without baked light it gets the effects alone, even if nothing else changes.
    SetShadersMethod(scene, 0);
    EXPECT_EQ(secondary.scene->effectSet.effects[9], effect);
    SetShadersMethod(scene, 1);
    EXPECT_THAT(secondary.scene->shadersMethod, ElementsAre(0, 0, 0));
    scene.superRender = true;
    SetShadersMethod(scene, 2);
    EXPECT_THAT(secondary.scene->shadersMethod, ElementsAre(2, 2, 2));

    scene.isSecondaryScene = true;
    SetShadersMethod(scene, 3);
    EXPECT_THAT(secondary.scene->shadersMethod, ElementsAre(2, 2, 2));
}

// Stencil shadows alone need them.
TEST(ShadingSwitch, ShadowVolumes) {
    RenderDevice device;
    SceneRecord scene;
    scene.device = &device;
    scene.superRender = true;
    scene.effectSet.pointLightWarp = std::make_shared<PointLightWarp>();
    for (auto& effect : scene.effectSet.builtIn) { // nothing is left to compile
        effect = std::make_shared<VertexBuffer>();
    }
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, 2, 2, 2);
    AddAddedObject(scene, std::move(box));

    for (const auto& [method, hasVolume] : {std::pair{1, false}, {0, true}, {2, false}}) {
        SetShadersMethod(scene, method);
        EXPECT_EQ(scene.addedStates[0].shadowBuffer != nullptr, hasVolume) << method;
    }
    EXPECT_THAT(scene.methodCompiled, ElementsAre(true, true, true, false));
}
