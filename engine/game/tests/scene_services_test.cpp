#include "engine/game/scene_services.h"

#include <numbers>

#include "engine/game/fog_layers.h"
#include "engine/game/game_camera.h"
#include "engine/game/game_device.h"
#include "engine/game/placed_projects.h"
#include "engine/game/probes.h"
#include "engine/game/run_shares.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/packed_files.h"
#include "engine/scene/projects/project_loading.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "platform/files/files.h"

namespace {

std::string EffectWith(const std::string& constant) {
    return "[DEFINES] TEXTURE Tex; MATRIX MODEL; PSVECTOR " + constant +
           "; [TECHNIQUE] [PASS0] [POSITION] oPos = iPos *4 MODEL; [SHADER] Out = " + constant +
           "; [END]";
}

} // namespace

TEST(SceneServices, ShaderThatIsEditedOutsideIsCompiledAnew) {
    TestGame game;
    game.Run("");
    const auto effect = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*effect, game.device);
    ASSERT_FALSE(
        VertexBufferSetEffect(*effect, ShaderSourceOfKind(shaderNormal, EffectWith("Old"))));
    SetEffectTextureName(*effect, "Tex", 1);
    game.scene.scriptShaders[2] = {effect, "packed.txt"};
    SceneRunShare<ScriptShaderKinds>(game.scene).ofSlot[2] = shaderNormal;

    const std::string path = ExtractPackedFile(game.scene, "packed.txt", game.folder.Path());
    const auto save = [&](const std::string& text) {
        ASSERT_TRUE(SaveWholeFile(path, std::vector<uint8_t>(text.begin(), text.end())));
        ReloadShader(game.session, path);
        game.Frames(1);
    };
    save(EffectWith("New"));
    EXPECT_TRUE(EffectDeclaresParameter(*effect, "New"));
    EXPECT_EQ(effect->textureNames[1], "Tex");
    EXPECT_TRUE(game.session.game->gameRunActive);
    save(EffectWith("nonsense("));
    EXPECT_TRUE(game.session.game->gameRunActive);
    EXPECT_TRUE(EffectDeclaresParameter(*effect, "New"));
}

TEST(SceneServices, ShadersOfOneNameInTwoFoldersStayApart) {
    TestGame game;
    game.Run("");
    const std::array<std::string, 2> names = {"one/flat.txt", "two/flat.txt"};
    for (int i = 0; i < 2; i++) {
        const std::string text = EffectWith(i == 0 ? "One" : "Two");
        game.scene.packedFiles.push_back(
            {names[i], std::vector<uint8_t>(text.begin(), text.end())});
        const auto effect = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*effect, game.device);
        ASSERT_FALSE(VertexBufferSetEffect(*effect, ShaderSourceOfKind(shaderNormal, text)));
        game.scene.scriptShaders[i] = {effect, names[i]};
        SceneRunShare<ScriptShaderKinds>(game.scene).ofSlot[i] = shaderNormal;
    }
    const std::string path = ExtractPackedFile(game.scene, names[1], game.folder.Path());
    ASSERT_TRUE(SaveTextFile(path, EffectWith("New")));
    ReloadShader(game.session, path);
    EXPECT_TRUE(EffectDeclaresParameter(*game.scene.scriptShaders[0].buffer, "One"));
    EXPECT_TRUE(EffectDeclaresParameter(*game.scene.scriptShaders[1].buffer, "New"));
}

TEST(ViewSizes, OffscreenTargetHoldsTheView) {
    TestGame game({.scene = TestScene::Empty});
    for (const auto& [width, height, side] : {std::array{900, 700, 1536},
                                              {837, 700, 1024},
                                              {838, 700, 1536},
                                              {100, 1024, 1536},
                                              {6000, 700, 6144}}) {
        ResizeOffscreenTarget(game.device, width, height);
        EXPECT_EQ(game.device.renderTargets[6].height, side) << width << " x " << height;
    }
}

TEST(ViewSizes, ScreenMetrics) {
    const ScreenMetrics usual = ComputeScreenMetrics({1920, 1080, 96, 508, 286});
    EXPECT_FLOAT_EQ(usual.displayScale, 1818.0f / 1920);
    EXPECT_NEAR(usual.screenInches, 22.95, 0.01);
    EXPECT_NEAR(usual.screenDpiX, 90.9, 0.01);
    EXPECT_NEAR(ComputeScreenMetrics({1920, 1080}).screenDpiY, 1022 / 11.25, 0.01);
}

TEST(GameCamera, FreeOrbitAndFocus) {
    TestGame game;
    game.Run("");
    RunShare<CameraRules>(game.session).freeOrbit = FreeOrbit{.yaw = 1024, .distance = 10};
    game.scene.cameraFocusOffset = {0, 2, 0};
    UpdateScriptCameraView(game.session);
    EXPECT_NEAR(Vec3Length(game.scene.camera - Vec3{10, 2, 0}), 0, 1e-4);
    EXPECT_FLOAT_EQ(HeadingAngle({}, {-1, 0, -0.0f}), std::numbers::pi_v<float>);
}

TEST(GameCamera, ANotchGlidesEquallyFarAtEachFrameRate) {
    for (const float frames : {0.25f, 1.0f, 100.0f}) {
        SceneRecord scene;
        scene.orbitAngles.distance = 10;
        float speed = 0;
        GlideZoom(scene, speed, -1, frames);
        for (int i = 0; i < 200 && speed != 0; i++) {
            GlideZoom(scene, speed, 0, frames);
        }
        EXPECT_EQ(speed, 0);
        EXPECT_NEAR(scene.orbitAngles.distance, 10 - 4 * 0.05 / 0.36, 0.01);
    }
}

TEST(PlacedProjects, RefusedOnesLeaveTheRenderSettings) {
    SceneRecord scene;
    scene.shadowsInLightmaps = true;
    scene.vegetalSunShadows = 1332;
    scene.reflectionDetails = 2;
    scene.waterScaling = true;
    Project project;
    project.scene->vegetals.resize(maximumVegetals + 1);
    ProjectPlacement placement;
    std::string error;
    EXPECT_FALSE(PlaceProjectAnew(scene, std::move(project), {}, placement, error));
    EXPECT_TRUE(scene.shadowsInLightmaps && scene.waterScaling);
    EXPECT_EQ(scene.vegetalSunShadows, 1332);
    EXPECT_EQ(scene.reflectionDetails, 2);
}
