#include "engine/game/run_shares.h"
#include "engine/game/scene_render.h"
#include "engine/scriptapi/testing/tests/test_game.h"

namespace {

std::vector<std::array<int, 4>> PictureOfGame(TestGame& game, const std::string& script) {
    game.Play(script);
    game.Compile("");
    game.Start();
    game.Frames(1);
    std::vector<std::array<int, 4>> pixels;
    for (int i = 0; i < 8; i++) {
        pixels.push_back(game.PixelAt(8 * i, 60 - 7 * i));
    }
    game.Stop();
    return pixels;
}

} // namespace

// The next game looks as if the one before had set nothing.
TEST(LightSettings, EndWithTheGame) {
    TestGame game({.picture = true});
    const auto before = PictureOfGame(game, "");
    for (const char* statements :
         {"ToggleSuperRendu(1);", "setLightRange(0, 1); setLightAttenuation(0, 50);",
          "setGlow(8, 7); setVolumetricFog(1, 1, 9); setGlowTextureShiftReload(1);",
          "renderSetReflectionPlane(0, 1, 0, -5, 1); setWaterEffect(2); setShadows(2);",
          "renderDrawShadowMappingDynamic(3); renderDrawShadowMappingInterior(2);"}) {
        SCOPED_TRACE(statements);
        const std::string script = "void OPEN() { " + std::string(statements) + " }";
        EXPECT_EQ(PictureOfGame(game, script), before);
        EXPECT_EQ(SessionShare<ViewSwitches>(game.session).shadowsEnabled, 0);
        EXPECT_FALSE(game.scene.glowTextures);
    }
}

TEST(LightSettings, PlanesOfScriptsLeaveTheWaterOn) {
    TestGame game;
    game.Compile(R"(
        void OPEN() { setWaterEffect(2); }
        void LOOP() {
            renderSetReflectionPlane(0, 1, 0, -1, 1);
            renderSetReflectionPlane(0, 1, 0, -1, 0);
            renderResetReflectionPlane();
        })");
    game.Start();
    game.Frames(2);
    EXPECT_TRUE(game.scene.reflectionMode && game.scene.bumpWaterOn);
    EXPECT_FALSE(game.scene.reflectionCull);
}

TEST(LightSettings, WavesMoveWhileGamesRun) {
    TestGame game;
    game.Compile("");
    game.Start();
    const float start = game.scene.aspect.z; // seconds
    game.Frames(120);
    EXPECT_NEAR(game.scene.aspect.z, start + 2, 0.01f);
    game.Stop();
    EXPECT_EQ(game.scene.aspect.z, start);
}
