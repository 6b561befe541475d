#include "engine/scene/scene_textures.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "engine/mesh/object3d.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/vegetation_object.h"

namespace {

struct SceneTexturesTest : ::testing::Test {
    using Widths = std::map<int, int>;

    SceneTexturesTest() {
        scene.textureActions.freeTexture = [this](int texture) { widths.erase(texture); };
        scene.textureActions.createTexture = [this](int texture, int width, int, auto, bool) {
            widths[texture] = width;
        };
        scene.textureActions.shareTexture = [this](int texture, int source) {
            widths[texture] = -widths[source];
        };
    }

    void Fill(int slot, int width) {
        const std::vector<uint8_t> pixels(size_t{4} * width * width, 200);
        ASSERT_TRUE(SetTextureSlotPixels(scene, slot, pixels, width, width));
        ASSERT_TRUE(SetBumpSlotPixels(scene, slot, pixels, width, width));
    }

    SceneRecord scene;
    Widths widths; // of the textures that the device would have; negative: shared
};

} // namespace

TEST_F(SceneTexturesTest, ShownWithNextFrame) {
    Fill(3, 20);
    EXPECT_TRUE(widths.empty());
    ShowChangedSlots(scene);
    EXPECT_EQ(widths, (Widths{{3, 20}, {3 + 448, 20}, {3 + 2048, -20}}));
    widths.clear();
    ShowChangedSlots(scene);
    EXPECT_TRUE(widths.empty());

    // What scripts can't ask for.
    const std::vector<uint8_t> pixels(100);
    EXPECT_FALSE(SetTextureSlotPixels(scene, 3, pixels, 1 << 30, 1 << 30));
    EXPECT_FALSE(SetTextureSlotPixels(scene, 3, pixels, 10, 10));
    EXPECT_FALSE(SetBumpSlotPixels(scene, 3, pixels, -10, -10));
    EXPECT_FALSE(SetBumpSlotPixels(scene, -1, pixels, 10, 10));
    EXPECT_EQ(scene.textureSlots[3].picture->width, 20);
}

TEST_F(SceneTexturesTest, Freed) {
    Fill(3, 20);
    ShowChangedSlots(scene);
    SaveTextureSlotUndo(scene, 3);
    FreeSceneTexture(scene, 3);
    EXPECT_EQ(widths, (Widths{{3 + 448, 20}}));
    EXPECT_FALSE(scene.bumpSlotUndo[3].used);
    FreeSceneBump(scene, 3);
    EXPECT_TRUE(widths.empty());
    FreeSceneTextureAndBump(scene, textureSlotCount);
}

TEST_F(SceneTexturesTest, Undo) {
    Fill(3, 20);
    SaveTextureSlotUndo(scene, 3);
    scene.textureSlots[3].picture.EditHeld().pixels[0] = 1;
    scene.bumpSlots[3].picture.EditHeld().pixels[0] = 1;
    EXPECT_EQ(scene.textureSlotUndo[3].picture.Held()->pixels[0], 200);
    EXPECT_EQ(scene.bumpSlotUndo[3].picture.Held()->pixels[0], 200);
}

TEST_F(SceneTexturesTest, MissingBumpMaps) {
    Fill(0, 20);
    scene.textureSlots[4].used = true;
    CreateMissingBumpMaps(scene);
    EXPECT_EQ(scene.bumpSlots[0].picture->width, 20);
    EXPECT_EQ(scene.bumpSlots[4].picture->width, 16);
    EXPECT_FALSE(scene.bumpSlots[5].used);
}

// Pixels are let go after loading, if they can be read again; what is on the screen must outlive
// every reload.
TEST_F(SceneTexturesTest, ReloadedWithoutPixels) {
    Fill(3, 20);
    scene.textureSlots[3].encodedData = EncodeStoredPicture(*scene.textureSlots[3].picture.Held());
    ShowChangedSlots(scene);
    const Widths shown = widths;
    ReleaseLoadData(scene);
    EXPECT_EQ(scene.textureSlots[3].picture.Held()->pixels.capacity(), 0u);
    EXPECT_EQ(scene.textureSlots[3].averageColor, 0xC8C8C8C8u);
    EXPECT_EQ(scene.bumpSlots[3].picture.Held()->pixels.size(), 400u); // they have no copy
    ReloadAllTextures(scene);
    RebuildAllBumpMaps(scene);
    EXPECT_EQ(widths, shown);
    SetGlowTextures(scene, false);
    EXPECT_EQ(widths.count(3 + 2048), 0u);
    SetGlowTextures(scene, true);
    EXPECT_EQ(widths, shown);
}

TEST_F(SceneTexturesTest, KeptPixels) {
    scene.keepTexturePixels = keepTexturesOnly;
    Fill(3, 20);
    scene.bumpSlots[3].jp2Data = {1, 2, 3};
    ReleaseLoadData(scene);
    EXPECT_EQ(scene.textureSlots[3].picture.Held()->pixels.size(), 1600u);
    EXPECT_TRUE(scene.bumpSlots[3].picture.Held()->pixels.empty());
}

TEST_F(SceneTexturesTest, DetailStates) {
    Fill(3, 20);
    SceneTextureSlot& texture = scene.textureSlots[3];
    SetTextureDetailState(scene, 3, 0);
    EXPECT_TRUE(widths.empty()); // it has no preview
    texture.detailsMode = 1;
    ASSERT_TRUE(CreateImage(texture.preview, 5, 5));
    SceneTextureSlot& bump = scene.bumpSlots[3];
    bump.detailsMode = 1;
    ASSERT_TRUE(CreateImage(bump.preview, 5, 5, true));
    ReleaseLoadData(scene); // all pixels can be read again
    for (const auto& [state, width] : {std::pair{0, 5}, {666, 5}, {7, 5}, {1, 20}, {666, 20}}) {
        SetTextureDetailState(scene, 3, state);
        EXPECT_EQ(widths[3], width) << state;
        SetBumpDetailState(scene, 3, state);
        EXPECT_EQ(widths[3 + 448], width) << state;
    }

    // A script marks the slot without having written to it.
    scene.textureSlots[3].encodedData = EncodeStoredPicture(*scene.textureSlots[3].picture.Held());
    DropSlotPixels(scene.textureSlots[3]);
    scene.slotExtras[3].pixelsChanged = true;
    ShowChangedSlots(scene);
    EXPECT_FALSE(scene.textureSlots[3].preview.pixels.empty());
}

// Their buffers are drawn, but baking light needs the meshes.
TEST_F(SceneTexturesTest, MeshesOfPlantsAreLetGo) {
    const auto form = std::make_shared<VegetationObject>();
    form->levelMeshes[0] = std::make_shared<Object3D>();
    scene.vegetals.resize(2);
    scene.vegetals[0].displayed = form;
    ReleaseLoadData(scene);
    EXPECT_NE(form->levelMeshes[0], nullptr);
    scene.vegetalBspMode = 0;
    ReleaseLoadData(scene);
    EXPECT_EQ(form->levelMeshes[0], nullptr);
}

TEST_F(SceneTexturesTest, DrawHooks) {
    RenderDevice device;
    scene.device = &device;
    ConnectSceneTextures(scene);
    VertexBuffer effect;
    for (const auto& [hook, hookValue, draws] :
         {std::tuple{0, 1, 1}, {0, 6, 0}, {1, 1, 0}, {1, 3, 1}, {2, 4, 1}, {2, 3, 0}, {3, 0, 1}}) {
        EXPECT_EQ(ApplyDrawHook(scene.textureDrawHooks[hook], effect, 5, 0, hookValue), draws);
    }
}
