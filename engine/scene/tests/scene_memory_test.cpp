#include "engine/scene/scene_memory.h"

#include <gtest/gtest.h>

#include "engine/scene/object_tables.h"

TEST(SceneMemory, Objects) {
    const auto mesh = [](int vertices, int faces) {
        auto object = std::make_unique<Object3D>();
        AllocateVerticesAndFaces(*object, vertices, faces);
        return object;
    };
    SceneRecord scene;
    AddWorldObject(scene, mesh(100, 50));
    scene.worldStates[0].smoothing = 0;
    AddAddedObject(scene, mesh(10, 5));
    scene.addedObjects[0]->lod = mesh(1, 0);
    SceneObjectBytes sum;
    sum.world = 1;
    SceneObjectMemory(scene, sum);
    EXPECT_EQ(sum.world, 18001);
    EXPECT_EQ(sum.worldBuffers, 5000);
    EXPECT_EQ(sum.added, 1800);
    EXPECT_EQ(sum.addedBuffers, 380);
    EXPECT_EQ(sum.lods, 108);
    EXPECT_EQ(sum.objectsWithLod, 1800);
}

TEST(SceneMemory, Textures) {
    SceneRecord scene;
    scene.textureSlots[3].used = scene.bumpSlots[4].used = true;
    scene.textureSlots[3].picture.Edit().width = scene.textureSlots[3].picture.Edit().height = 8;
    scene.bumpSlots[4].picture.Edit().width = scene.bumpSlots[4].picture.Edit().height = 4;
    EXPECT_EQ(SceneTextureMemory(scene, TextureMemory::Pixels), 2 * 4 * 64 + 4 * 16);
    EXPECT_EQ(SceneTextureMemory(scene, TextureMemory::Device), 2 * 4 * (64 + 16 + 4) + 4 * 20);
}
