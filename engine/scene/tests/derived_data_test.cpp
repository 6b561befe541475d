#include "engine/scene/derived_data.h"

#include <gtest/gtest.h>

#include "engine/render/vertex_buffer.h"
#include "engine/scene/tests/scene_fixture.h"

// An instance holds the buffers of its source: both let go of them, and neither keeps the other's
// number.
TEST(DerivedData, ObjectsStandOnTheirOwnAfterwards) {
    SceneRecord scene;
    AddNumberedObjects(scene, 1, 2);
    const auto buffer = std::make_shared<VertexBuffer>();
    scene.addedStates[0].buffer = scene.addedStates[1].buffer = buffer;
    scene.addedObjects[1]->impostorIndex = 0;
    scene.worldStates[0].precalculated = std::make_unique<Object3D>();
    scene.lights[3].shadowVolumes = std::make_shared<BspSolid>();
    scene.textureSlotBase = 2944;
    ResetLightmapsAndBsp(scene);
    EXPECT_EQ(buffer.use_count(), 1);
    EXPECT_EQ(scene.addedObjects[1]->impostorIndex, -1);
    EXPECT_EQ(scene.worldStates[0].precalculated, nullptr);
    EXPECT_EQ(scene.lights[3].shadowVolumes, nullptr);
    EXPECT_EQ(scene.textureSlotBase, 0);
}
