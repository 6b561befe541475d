#include "engine/scene/drawing/scene_pass.h"

#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/tests/drawing_test.h"
#include "engine/scene/object_tables.h"

using ScenePasses = DrawingTest;

// The light that is everywhere, then that of a lamp on top of it.
TEST_F(ScenePasses, SurfacesGetTheirLight) {
    UseMethod(0);
    LookAt({0, 0, 0}, {0, 0, 1});
    const int room = AddWorldCube(roomStatus, {0, 0, 0}, 10);
    AddLamp({0, 0, 0}, {0, 1, 0}, 0.5f, 100);
    PrepareFrame();

    ScenePass pass(state, scene);
    const WorldObjectState& object = scene.worldStates[room];
    EXPECT_TRUE(object.inView);
    DrawnSurface surface = SurfaceOf(pass, object, object.matrix);
    surface.ambient = {0.4f, 0, 0};
    SetCurrentDrawHook(device, &scene.textureDrawHooks[3]);
    SetPassStates(pass);
    DrawSurface(pass, *object.buffer, SceneEffectOf(scene.effectSet, "EFFECT_SCRIPT_AMBIENT").get(),
                surface);
    const Pixel dark = At(32, 32);
    EXPECT_EQ(dark, (Pixel{102, 0, 0, 255}));

    const PassLight lamp = LightOfScene(pass, 0);
    ScenePass lit = pass;
    lit.purpose = DrawPurpose::Light;
    lit.light = &lamp;
    SetPassStates(lit);
    DrawSurface(lit, *object.buffer,
                SceneEffectOf(scene.effectSet, "EFFECT_SCRIPT_BUMPWO_BASIC").get(), surface);
    EXPECT_EQ(At(32, 32), (Pixel{102, 102, 0, 255}));
    for (int i = 0; i < 64; i++) {
        EXPECT_GT(At(i, 63 - i)[1], 30) << i; // no pixel loses against its own depth
    }
}

TEST_F(ScenePasses, DeviceIsAsBefore) {
    LookAt({1, 2, 3}, {0, 0, 10});
    SetCurrentTexture(device, 0);
    const Mat4 projection = EffectViewProjection(device);
    const DrawStates states = device.drawStates;
    ASSERT_TRUE(CreateRenderTarget(device, 3, 16, 16));
    VertexBuffer effect;
    {
        const DeviceScope scope(device);
        SetRenderState(device, renderTarget, firstRenderTargetId + 3);
        SetRenderState(device, renderStencil, stencilSetOne);
        SetRenderState(device, renderBlend, blendAdd);
        SetReflectionMatrix(device, {{2}});
        SetViewMatrix(device, Mat4());
        SetOrthoProjection(device, 5, 5);
        SetCurrentTexture(device, -4);
        SetCurrentEffectBuffer(device, &effect);
    }
    EXPECT_EQ(device.currentTargetId, screenTargetId);
    EXPECT_EQ(CurrentTargetWidth(device), 64);
    EXPECT_EQ(device.drawStates, states);
    EXPECT_EQ(GetRenderState(device, cachedBlend), 0);
    EXPECT_EQ(EffectViewProjection(device), projection);
    EXPECT_EQ(device.reflectionMatrix, Mat4());
    EXPECT_EQ(device.selection.textureStages[0], 0);
    EXPECT_EQ(device.selection.currentEffectBuffer, nullptr);
}

// Two duplicates of a scene show its object at two places, and the second one ends within a draw.
TEST_F(ScenePasses, ScenesInsideTheScene) {
    LookAt({0, 0, 0}, {0, 0, 1});
    AddWorldCube(roomStatus, {0, 0, 5}, 4);
    AddLamp({0, 0, 5}, {1, 1, 1}, 1, 3);
    PrepareFrame();

    Scenes scenes;
    auto inner = std::make_shared<SceneRecord>();
    inner->device = &device;
    AddAddedObject(*inner, std::make_unique<Object3D>());
    for (const float z : {5.0f, 50.0f}) {
        SecondaryScene* secondary = AddSecondaryScene(scenes);
        secondary->scene = inner;
        secondary->savedView.placementTranslation = {0, 0, z};
        secondary->textureTable = std::make_shared<TextureManager>();
        RegisterSecondaryScene(scene, *secondary);
    }
    ScenePass pass(state, scene);
    PlaceSecondaryScenes(pass, pass.scene);

    std::vector<std::pair<float, int>> seen; // depth and first light
    const auto table = device.textures;
    ForEachDrawnScene(pass, [&](SceneRecord& drawn, SecondaryScene* secondary) {
        if (secondary == nullptr) {
            EXPECT_EQ(&drawn, &scene);
            return;
        }
        EXPECT_EQ(device.textures, secondary->textureTable);
        seen.emplace_back(drawn.addedStates[0].matrix[14], drawn.addedStates[0].lights[0]);
        UnregisterSecondaryScene(scene, *secondary);
        RemoveSecondaryScene(scenes, secondary->slot);
    });
    EXPECT_EQ(seen, (std::vector<std::pair<float, int>>{{5, 0}, {50, daylightNumber}}));
    EXPECT_EQ(device.textures, table);
}

TEST_F(ScenePasses, LampsThatAreOffAreDarkInMirrors) {
    AddLamp({0, 0, 0}, {1, 1, 1}, 1, 100);
    ScenePass pass(state, scene);
    pass.isMirrored = true;
    EXPECT_GT(LightOfScene(pass, 0).attenuation, 0);
    scene.renderDrawLights = false;
    EXPECT_LT(LightOfScene(pass, 0).attenuation, 0);
}

TEST_F(ScenePasses, LightsReachObjects) {
    AddLamp({0, 0, 0}, {1, 1, 1}, 0.7f, 12);
    ScenePass pass(state, scene);
    const PassLight lamp = LightOfScene(pass, 0);
    EXPECT_LT(LightOfScene(pass, 1).attenuation, 0);
    pass.light = &lamp;
    struct Case {
        DrawPurpose purpose;
        LightReach reach;
        ObjectLights lights;
        float distance;
        bool isReached;
    };
    constexpr auto light = DrawPurpose::Light, caster = DrawPurpose::ShadowVolume;
    constexpr auto chosen = LightReach::ChosenLights, near = LightReach::Distance;
    for (const Case& c :
         {Case{light, chosen, {5, 0, -1}, 100, true}, Case{light, chosen, {5, -1, -1}, 0, false},
          Case{caster, chosen, {5, 0, -1}, 0, false}, // of the first light only
          Case{caster, chosen, {0, 5, -1}, 0, true},
          Case{light, near, {-1, -1, -1}, 7.9f, true}, // 4.9 / 0.7 and the radius
          Case{light, near, {-1, -1, -1}, 8.1f, false},
          Case{caster, near, {-1, -1, -1}, 12.9f, true}}) {
        pass.purpose = c.purpose;
        pass.reach = c.reach;
        EXPECT_EQ(IsReached(pass, c.lights, {c.distance, 0, 0}, 1), c.isReached) << c.distance;
    }
}
