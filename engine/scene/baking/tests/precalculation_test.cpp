#include "engine/scene/baking/precalculation.h"

#include "engine/scene/baking/tests/baking_fixture.h"

namespace {

// A room with three lamps and two boxes in it, all of which have sharp edges.
struct Precalculation : BakingTest {
    Precalculation() {
        AddInwardBox(scene, {}, {10, 6, 10}, 0);
        AddInwardBox(scene, {-2, 2.4f, 0}, {1, 1, 1}, 1);
        AddInwardBox(scene, {2, 2, 1}, {1, 2, 1}, 1);
        for (WorldObjectState& state : scene.worldStates) {
            state.smoothing = 0;
        }
        AddLamp({0, -2, 0}, 1, 0.5f);
        AddLamp({4, -2, 4}, 0.5f, 0.5f);
        AddLamp({-4, -2, 4}, 0.5f, 0.5f);
    }

    std::vector<std::vector<uint8_t>> TilePixels() const {
        std::vector<std::vector<uint8_t>> pixels;
        for (const LightmapTile& tile : device.lightmapAtlas.tiles) {
            pixels.push_back(tile.pixels);
        }
        return pixels;
    }
};

} // namespace

TEST_F(Precalculation, WholeWorldAndStepsAgree) {
    SetRenderState(device, renderTileCopies, 1);
    JobControl control;
    std::optional<BakedWorld> baked = BakeWorld(scene, &control);
    ASSERT_TRUE(baked.has_value());
    EXPECT_EQ(control.progress, 1);
    EXPECT_EQ(scene.worldObjects[1]->faces[0].index, 0); // until it is shown
    ShowBakedWorld(scene, *baked);
    const auto pixels = TilePixels();
    ASSERT_EQ(pixels.size(), 8u + 3 * 6 * 8);
    EXPECT_FALSE(pixels[20].empty());

    scene.superRender = true;
    RestartPrecalc(scene);
    int steps = 0;
    while (!NextPrecalcStep(scene)) {
        steps++;
    }
    EXPECT_EQ(steps, 3 + 2 * 3);
    EXPECT_EQ(TilePixels(), pixels);
    for (const WorldObjectState& state : scene.worldStates) {
        ASSERT_NE(state.precalculated, nullptr);
        EXPECT_NE(state.buffer, nullptr);
    }
}

TEST_F(Precalculation, CancelledLeavesTheSceneAsItWas) {
    std::optional<BakedWorld> baked = BakeWorld(scene);
    ShowBakedWorld(scene, *baked);
    const auto shadows = scene.lights[0].shadowVolumes;
    const auto buffer = scene.worldStates[0].buffer;
    JobControl control;
    control.cancelled = true;
    EXPECT_FALSE(BakeWorld(scene, &control).has_value());
    EXPECT_EQ(scene.lights[0].shadowVolumes, shadows);
    EXPECT_EQ(scene.worldStates[0].buffer, buffer);
}

TEST(PhaseProgress, EachPhaseRunsToItsEnd) {
    EXPECT_EQ(PhaseProgress(0.5f, PrecalcPhase::Shadows), 1);
    EXPECT_EQ(PhaseProgress(0.5f, PrecalcPhase::Lightmaps), 0.5f);
    EXPECT_EQ(PhaseProgress(0.5f, PrecalcPhase::Shadowing), 0);
}
