#include "engine/scene/baking/precalculation.h"

#include <latch>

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

TEST_F(Precalculation, StepsHaveRoomForAllLightmaps) {
    scene.lightmapSize = 128;
    for (int i = 0; i < 100; i++) {
        AddInwardBox(scene, {}, {50, 50, 50}, 0);
        scene.worldStates.back().smoothing = 0;
    }
    RestartPrecalc(scene);
    EXPECT_LT(scene.lightmapSize, 128);
    EXPECT_EQ(scene.lightmaps->tileSize, scene.lightmapSize);
}

// Projects without lightmaps get them when they are opened, in the size that was chosen last.
TEST_F(Precalculation, CopiesForLightmapsOfAnotherSizeAreMadeAnew) {
    scene.worldStates[2].smoothing = 2; // shows no lightmaps
    std::optional<BakedWorld> baked = BakeWorld(scene);
    ShowBakedWorld(scene, *baked);
    const std::unique_ptr<Object3D>& copy = scene.worldStates[1].precalculated;
    const Object3D* const smooth = scene.worldStates[2].precalculated.get();
    for (const auto& [size, isKept] : {std::pair{scene.lightmapSize, true}, {4, false}}) {
        const Object3D* const before = copy.get();
        scene.lightmapSize = size;
        RestoreLightmaps(scene);
        EXPECT_EQ(copy.get() == before, isKept) << size;
        EXPECT_EQ(scene.worldStates[2].precalculated.get(), smooth) << size;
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

TEST_F(Precalculation, ObjectWithoutFacesShowsNothing) {
    for (const bool hasFaces : {true, false}) {
        if (!hasFaces) {
            scene.worldObjects[1]->faces.clear();
        }
        std::optional<BakedWorld> baked = BakeWorld(scene);
        ShowBakedWorld(scene, *baked);
        EXPECT_EQ(scene.worldStates[1].buffer != nullptr, hasFaces);
        EXPECT_EQ(scene.worldStates[1].precalculated != nullptr, hasFaces);
    }
}

// With all threads of the pool held up, the caller bakes alone.
TEST_F(Precalculation, SameOnOneThread) {
    SetRenderState(device, renderTileCopies, 1);
    scene.shadowsInLightmaps = true;
    const auto bake = [&] {
        std::optional<BakedWorld> baked = BakeWorld(scene);
        ShowBakedWorld(scene, *baked);
        return TilePixels();
    };
    const auto onAllThreads = bake();

    std::latch allHeld(WorkerCount() - 1), baked(1);
    std::vector<Job> jobs;
    for (int i = 1; i < WorkerCount(); i++) {
        jobs.push_back(StartJob([&](JobControl&) {
            allHeld.count_down();
            baked.wait();
        }));
    }
    allHeld.wait();
    EXPECT_EQ(bake(), onAllThreads);
    baked.count_down();
}

TEST(PhaseProgress, EachPhaseRunsToItsEnd) {
    EXPECT_EQ(PhaseProgress(0.5f, PrecalcPhase::Shadows), 1);
    EXPECT_EQ(PhaseProgress(0.5f, PrecalcPhase::Lightmaps), 0.5f);
    EXPECT_EQ(PhaseProgress(0.5f, PrecalcPhase::Shadowing), 0);
}
