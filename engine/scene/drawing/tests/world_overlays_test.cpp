#include "engine/scene/drawing/world_overlays.h"

#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/tests/drawing_test.h"

using WorldOverlays = DrawingTest;

TEST_F(WorldOverlays, OfObjectsInView) {
    UseMethod(0);
    LookAt({0, 0, 0}, {0, 0, 1});
    WorldObjectState& object = scene.worldStates[AddWorldCube(solidStatus, {0, 0, 5}, 4)];
    PrepareFrame();
    object.vegetalShadowBuffer = object.emittanceBuffer = object.buffer;
    const auto countDraws = [&] {
        const int before = device.statistics.draws;
        DrawVegetalShadows(state, scene);
        const int between = device.statistics.draws;
        DrawWorldPrecalcOverlays(state, scene);
        EXPECT_EQ(device.textureBase, 0);
        return std::array{between - before, device.statistics.draws - between};
    };
    EXPECT_EQ(countDraws(), (std::array{0, 1})); // there are no plants
    scene.vegetals.emplace_back();
    EXPECT_EQ(countDraws(), (std::array{1, 1}));
    object.inView = false;
    EXPECT_EQ(countDraws(), (std::array{0, 0}));
}
