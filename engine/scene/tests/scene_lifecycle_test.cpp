#include "engine/scene/scene_lifecycle.h"

#include <gtest/gtest.h>

#include "engine/render/render_device.h"
#include "engine/scene/lightmap_textures.h"
#include "engine/scene/tests/scene_fixture.h"

namespace {

void FillScene(SceneRecord& scene) {
    AddNumberedObjects(scene, 3, 3);
    scene.worldObjects[0]->impostorIndex = 1;
    scene.addedObjects[0]->worldIndex = 1;
    scene.worldObjects[0]->sharedBuffer = scene.addedObjects[1].get();
    AddAddedObjectLink(scene, 0, 1, {});
    scene.clones.resize(2);
    scene.clones[0].source = 1;
    scene.clones[0].insider = 2;
    scene.clones[1].source = 1;
    scene.clones[1].kind = CloneKind::AddedObject;
    scene.lightCount = 2;
    scene.worldObjects[0]->lightSlots[0] = 1;
    scene.textureSlots[5].used = true;
    scene.packedFiles.push_back({"textures\\a.png", {1}});
    scene.zfar = 77;
    scene.ambient = {1, 0, 0, 1};
    EXPECT_TRUE(ResizeAnimationKeys(scene.keyframeTrack, AnimatedSceneOf(scene), 2));
}

} // namespace

TEST(SceneLifecycle, EmptiedSceneKeepsItsSettings) {
    RenderDevice device;
    SceneRecord scene;
    scene.device = &device;
    FillScene(scene);
    EnableLight(device, 1);
    scene.lightmapSize = 4;
    EmptyScene(scene);
    EXPECT_EQ(scene.lightmapSize, SceneRecord().lightmapSize);
    EXPECT_EQ(scene.nextLightmapTile, defaultLightmapCount);
    EXPECT_EQ(WorldObjectCount(scene), 0);
    EXPECT_EQ(AddedObjectCount(scene), 0);
    EXPECT_TRUE(scene.clones.empty());
    EXPECT_TRUE(scene.addedLinks.empty());
    EXPECT_TRUE(scene.packedFiles.empty());
    EXPECT_FALSE(scene.textureSlots[5].used);
    EXPECT_EQ(scene.lightCount, 0);
    EXPECT_TRUE(device.activeLights.empty());
    EXPECT_EQ(scene.zfar, 77);
    EXPECT_EQ(scene.ambient.x, 1);

    // New objects don't get the keys of old ones.
    AddNumberedObjects(scene, 1, 0);
    scene.worldObjects[0]->x = 9;
    FollowObjects(scene.keyframeTrack, AnimatedSceneOf(scene));
    EXPECT_EQ(scene.keyframeTrack.worldObjects[0].keys[1].position.x, 9);
}

// What stays names nothing that went.
TEST(SceneLifecycle, ClearingOneKindOfObjects) {
    SceneRecord scene;
    FillScene(scene);
    scene.lights[1].interiorPenumbra = 5;
    EmptyScene(scene, {.worldObjects = false, .lights = false, .textures = false});
    EXPECT_EQ(scene.lights[1].interiorPenumbra, 5);
    EXPECT_EQ(WorldObjectCount(scene), 3);
    EXPECT_EQ(AddedObjectCount(scene), 0);
    EXPECT_EQ(scene.worldObjects[0]->impostorIndex, -1);
    EXPECT_EQ(scene.worldObjects[0]->sharedBuffer, nullptr);
    EXPECT_EQ(scene.worldObjects[0]->lightSlots[0], 1);
    EXPECT_TRUE(scene.textureSlots[5].used);

    SceneRecord other;
    FillScene(other);
    ClearSceneObjects(other, {.addedObjects = false});
    EXPECT_EQ(AddedObjectCount(other), 3);
    EXPECT_EQ(other.addedObjects[0]->worldIndex, -1);
    EXPECT_EQ(other.clones[0].source, -1);
    EXPECT_EQ(other.clones[0].insider, -1);
    EXPECT_EQ(other.clones[1].source, 1);
    EXPECT_EQ(other.addedLinks.size(), 1u);
}
