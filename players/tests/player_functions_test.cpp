#include <gtest/gtest.h>

#include "engine/game/game_playing.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/render_device.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/call.h"
#include "engine/session/game_run.h"
#include "platform/files/files.h"
#include "players/gpu_benchmark.h"
#include "players/player.h"
#include "tools/projects/carousel_project.h"

namespace {

struct PlayerScripts : testing::Test {
    PlayerScripts() {
        folders = FindProgramFolders();
        folders.data = folders.settings = folder.Path();
        player.emplace(folders, GpuOptions{.softwareDriver = true});
    }

    void Play(const std::string& script) {
        Project project = MakeCarouselProject(script + " void CLOSE() { }");
        const std::string path = folder.Path() + "/game.ovq";
        std::string error;
        ASSERT_TRUE(SaveProjectFile(project, path, {}, error)) << error;
        ASSERT_TRUE(player->Start(path, 64, 64, error)) << error;
    }
    int Global(std::string_view name) {
        return FindGlobalVariable(*player->session.game->scripts.programs[0], name)->Ints()[0];
    }

    ProgramFolders folders;
    const TemporaryFolder folder{testing::TempDir()};
    std::optional<Player> player;
};

} // namespace

// Nobody could mend the script: what fails is left out, and the next call runs.
TEST_F(PlayerScripts, ErrorsDontEndTheGame) {
    Play(R"(
        int made, steps, ends;
        void OPEN() {
            made = createShaderFromString(3, "no effect") + createShader(4, "missing.txt");
            made += 10;
        }
        void LOOP() {
            steps += 1;
            createShaderFromString(3, "taken");
            ends += 1;
        }
    )");
    EXPECT_EQ(Global("made"), 12);
    EXPECT_EQ(player->session.game->error, "");
    for (int i = 0; i < 3; i++) {
        EXPECT_TRUE(RunGameFrame(player->session));
    }
    EXPECT_EQ(Global("steps"), 3);
    EXPECT_EQ(Global("ends"), 0);
    EXPECT_NE(player->session.game->error, "");
}

TEST_F(PlayerScripts, GpuIsMeasured) {
    Play("void OPEN() { } void LOOP() { }");
    RenderDevice& device = player->device;
    ASSERT_TRUE(CreateRenderTarget(device, 0, 16, 16));
    EXPECT_GT(MeasureGpu(device, {.rounds = 2, .mixedDraws = 16, .slowDraws = 1}), 0);
    ImageBuffer drawn;
    ASSERT_TRUE(ReadRenderTarget(device, firstRenderTargetId, drawn));
    // The effects compile, and the quads fill the target.
    EXPECT_GT(drawn.pixels[0], 0);
    EXPECT_GT(drawn.pixels[drawn.pixels.size() - 4], 0);
    EXPECT_TRUE(IsTargetScreen(device));
}

// The lower left quarter of a target, which is near everywhere, goes to the upper right of the
// screen.
TEST_F(PlayerScripts, DepthIsCopiedBetweenTargets) {
    Play(R"(
        void OPEN() { }
        void LOOP() {
            quadZBUFFER(PRIMARY, 0, 0, 32, 32, SECONDARY1, 32, 32, 64, 64);
            quadZBUFFER(5, -9, 0, 64, 64, 77, 0, 0, 2000000000, -2000000000);
            quadZBUFFER(SECONDARY1, -9, 0, 2000000000, 64, PRIMARY, 0, 0, 9, -2000000000);
        }
    )");
    RenderDevice& device = player->device;
    ASSERT_TRUE(CreateRenderTarget(device, 0, 64, 64));
    device.gpu->Clear(*device.renderTargets[0].target, {.depth = 0});
    ClearTarget(device, 0, 0, 0, 1);
    EXPECT_TRUE(RunGameFrame(player->session));
    EXPECT_EQ(player->session.game->error, "");
    SetScreenTarget(device);
    SetRenderState(device, renderDepth, depthOn);
    SetCurrentTexture(device, whiteTexture);
    DrawQuad2DDepthAlpha(device, 0.5f, 1, 0, 0, 64, 64, 0, 0, 1, 1, 1, 1, 1, 1);
    Flush2DBatch(device);
    ImageBuffer drawn;
    ASSERT_TRUE(ReadBackBuffer(device, drawn));
    const auto isHidden = [&](int x, int y) { return drawn.pixels[(y * 64 + x) * 4] == 0; };
    EXPECT_TRUE(isHidden(48, 16));
    EXPECT_FALSE(isHidden(16, 16));
    EXPECT_FALSE(isHidden(48, 48));
}

TEST_F(PlayerScripts, BothEyesAreDrawnWhenTheirFunctionFails) {
    Play(R"(
        void OPEN() { createShaderFromString(3, "no effect"); setVRSingleEyeDraw("DrawEye"); }
        void LOOP() { }
        void DrawEye() {
            clearRenderRGBA(0, 1, 0, 1);
            createShaderFromString(3, "taken");
            clearRenderRGBA(1, 0, 0, 1);
        }
    )");
    for (int eye = 0; eye < 2; eye++) {
        ASSERT_NE(player->PlayerRenderEye({}, eye), nullptr);
        ImageBuffer drawn;
        ASSERT_TRUE(ReadBackBuffer(player->device, drawn));
        EXPECT_EQ(drawn.pixels[0], 0);
        EXPECT_EQ(drawn.pixels[1], 255);
    }
    EXPECT_NE(player->session.game->error, "");
}

TEST_F(PlayerScripts, FilterIsThatOfTheLastTexture) {
    Play("void OPEN() { } void LOOP() { setTextureFilter(0); }");
    RenderDevice& device = player->device;
    const std::vector<uint8_t> redAndGreen = {255, 0, 0, 255, 0, 255, 0, 255};
    CreateTexture(device, 5, 2, 1, redAndGreen, 2, 1, 0);
    const auto redLeftOfTheMiddle = [&] {
        SetScreenTarget(device);
        SetCurrentTexture(device, 5);
        DrawQuad2D(device, 0, 0, 64, 64, 0, 0, 1, 1, 1, 1, 1);
        Flush2DBatch(device);
        ImageBuffer drawn;
        EXPECT_TRUE(ReadBackBuffer(device, drawn));
        return drawn.pixels[(32 * 64 + 30) * 4];
    };
    EXPECT_LT(redLeftOfTheMiddle(), 200);
    SetCurrentTexture(device, 5);
    DrawQuad2D(device, 0, 0, 64, 64, 0, 0, 1, 1, 1, 1, 1); // waits in the batch
    EXPECT_TRUE(RunGameFrame(player->session));
    EXPECT_EQ(redLeftOfTheMiddle(), 255);
}

TEST_F(PlayerScripts, TexturesAreShownWithoutTheirData) {
    Play("void OPEN() { } void LOOP() { freeObsoleteDataTexture(0); freeObsoleteDataTexture(9); }");
    const SceneTextureSlot& slot = player->session.scenes->mainScene->textureSlots[0];
    ASSERT_TRUE(slot.used && HasStoredCopy(slot));
    EXPECT_TRUE(RunGameFrame(player->session));
    EXPECT_TRUE(slot.used && slot.picture.Held()->pixels.empty() && !HasStoredCopy(slot));
    EXPECT_GT(slot.picture->width, 0);
    EXPECT_TRUE(TextureExists(player->device, 0));
}
