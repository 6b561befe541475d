#include "engine/scene/texture_loading.h"

#include <gtest/gtest.h>

#include <map>
#include <thread>

#include "engine/image/jp2.h"
#include "engine/image/png.h"
#include "engine/io/delta_blocks.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"

namespace {

ImageBuffer MakePicture(int width, int height, bool grey, int seed) {
    ImageBuffer picture;
    EXPECT_TRUE(CreateImage(picture, width, height, grey));
    for (size_t i = 0; i < picture.pixels.size(); i++) {
        picture.pixels[i] = static_cast<uint8_t>(i / 50 * seed + seed);
    }
    return picture;
}

SceneTextureSlot StoredTexture(int width, int height, int seed) {
    SceneTextureSlot slot;
    slot.used = true;
    slot.encodedData = EncodePngRgb(MakePicture(width, height, false, seed), 2);
    return slot;
}

SceneTextureSlot StoredHeights(int width, int height, int seed) {
    SceneTextureSlot slot;
    slot.used = true;
    slot.picture.EditHeld().width = slot.packedWidth = width;
    slot.picture.EditHeld().height = slot.packedHeight = height;
    slot.encodedData = CompressDelta1Block(MakePicture(width, height, true, seed).pixels).data;
    return slot;
}

struct TextureLoadingTest : ::testing::Test {
    using Textures = std::map<int, std::vector<uint8_t>>; // that the device would have

    static void Record(SceneRecord& scene, Textures& textures) {
        scene.textureActions.freeTexture = [&](int texture) { textures.erase(texture); };
        scene.textureActions.createTexture = [&](int texture, int, int,
                                                 std::span<const uint8_t> rgba, bool) {
            textures[texture].assign(rgba.begin(), rgba.end());
        };
        scene.textureActions.shareTexture = [&](int texture, int source) {
            textures[texture] = textures[source];
        };
    }

    static void Fill(SceneRecord& scene) {
        for (int i = 0; i < 12; i++) {
            scene.textureSlots[i] = StoredTexture(100 + 10 * i, 80, i + 1);
            scene.textureSlots[i].glowMode = static_cast<uint8_t>(i % 3);
            scene.bumpSlots[i] = StoredHeights(40 + i, 33, i + 1);
        }
        scene.textureSlots[3].opacity = 50;
    }

    static void FinishLoading(SceneRecord& scene) {
        while (LoadDeferredTextures(scene)) {
            std::this_thread::yield();
        }
    }
};

} // namespace

TEST_F(TextureLoadingTest, DeferredEqualsAtOnce) {
    SceneRecord atOnce, deferred;
    Textures expected, shown;
    for (SceneRecord* scene : {&atOnce, &deferred}) {
        Fill(*scene);
        scene->glowTextures = true;
        scene->bumpSlots[7] = StoredHeights(16, 16, 3); // too small to be kept
        scene->bumpSlots[8] = {};
    }
    Record(atOnce, expected);
    Record(deferred, shown);

    DecodeAllSlots(atOnce, 0);
    for (int i = 0; i < textureSlotCount; i++) {
        ShowDecodedSlot(atOnce, i, 0);
    }
    CreateMissingBumpMaps(atOnce);
    EXPECT_EQ(expected.size(), 36u);
    EXPECT_EQ(expected[3].size(), 130u * 80 * 4);
    EXPECT_EQ(expected[3][3], 127);

    DeferTextures(deferred, 0);
    CreateMissingBumpMaps(deferred);
    EXPECT_EQ(shown.size(), 36u);              // each in one colour at first
    EXPECT_TRUE(IsSlotDeferred(deferred, 11)); // also if its job has begun
    FinishLoading(deferred);
    EXPECT_FALSE(IsSlotDeferred(deferred, 11));
    EXPECT_EQ(shown, expected);
    EXPECT_FALSE(LoadDeferredTextures(deferred));
}

// A scene may be closed at any time; the address checker watches.
TEST_F(TextureLoadingTest, EndedEarly) {
    for (int i = 0; i < 20; i++) {
        SceneRecord scene;
        Fill(scene);
        DeferTextures(scene, 0);
        if (i % 2 == 0) {
            LoadDeferredTextures(scene);
            scene.textureLoading.reset();
            scene.textureSlots[0] = {};
        }
    }
}

// Its own textures are new, and those of an earlier load are still on their way.
TEST_F(TextureLoadingTest, MergedMeanwhile) {
    SceneRecord scene;
    Textures shown;
    Record(scene, shown);
    Fill(scene);
    DeferTextures(scene, limitPicturesTo128);
    ASSERT_TRUE(TextureImageSet(scene, 1, MakePicture(128, 128, false, 99), {}));
    scene.textureSlots[12] = StoredTexture(300, 300, 3);
    DeferTextures(scene, 0, 12);
    EXPECT_EQ(shown[1].size(), 128u * 128 * 4);
    FinishLoading(scene);
    for (int i = 0; i < 13; i++) {
        EXPECT_EQ(shown[i].size(), scene.textureSlots[i].picture.Held()->pixels.size()) << i;
    }
    EXPECT_EQ(scene.textureSlots[11].picture->width, 210);
    EXPECT_EQ(scene.textureSlots[12].picture->width, 300);
    DeferTextures(scene, 0, 12);
    EXPECT_EQ(shown[1].size(), 128u * 128 * 4);
    EXPECT_EQ(shown[12].size(), 16u * 16 * 4);
}

// While the pictures are decoded, the user frees a texture, replaces one and changes settings.
TEST_F(TextureLoadingTest, SlotsChangeMeanwhile) {
    SceneRecord scene;
    Fill(scene);
    DeferTextures(scene, 0);
    scene.textureSlots[1] = {};
    const ImageBuffer picture = MakePicture(128, 128, false, 99);
    ASSERT_TRUE(TextureImageSet(scene, 2, picture, {}));
    scene.textureSlots[3].opacity = 20;
    FinishLoading(scene);
    EXPECT_FALSE(scene.textureSlots[1].used);
    EXPECT_EQ(scene.textureSlots[2].picture->width, 128);
    EXPECT_EQ(scene.textureSlots[2].picture.Held()->pixels[0], picture.pixels[0]);
    EXPECT_EQ(scene.textureSlots[3].picture.Held()->pixels[3], 51);
    EXPECT_EQ(scene.textureSlots[4].picture->width, 140);
}

TEST_F(TextureLoadingTest, DecodedOnce) {
    SceneRecord scene;
    Fill(scene);
    EXPECT_TRUE(DecodeSlotNow(scene, 4));
    EXPECT_EQ(scene.textureSlots[4].picture->width, 140);
    EXPECT_EQ(scene.bumpSlots[4].picture.Held()->pixels, MakePicture(44, 33, true, 5).pixels);
    EXPECT_EQ(scene.bumpSlots[4].normalMap.width, 44);
    EXPECT_FALSE(DecodeSlotNow(scene, 4));
    EXPECT_FALSE(DecodeSlotNow(scene, 100)); // empty
    EXPECT_FALSE(DecodeSlotNow(scene, textureSlotCount));
}

// Its stored copy stays whole and readable.
TEST_F(TextureLoadingTest, HeightsMadeSmaller) {
    SceneTextureSlot slot = StoredHeights(300, 200, 3);
    ASSERT_TRUE(DecodeBumpSlot(slot, limitPicturesTo128));
    EXPECT_EQ(slot.picture->width, 128);
    ImageBuffer heights;
    ASSERT_TRUE(LoadStoredHeights(slot, heights));
    EXPECT_EQ(heights.pixels, MakePicture(300, 200, true, 3).pixels);
}

TEST_F(TextureLoadingTest, HeightMaps) {
    const auto jp2 = [](int width, int height) {
        SceneTextureSlot slot = StoredHeights(width, height, 3);
        slot.encodedData.clear();
        slot.jp2Data = EncodeJp2Memory(MakePicture(width, height, true, 3), 90);
        return slot;
    };
    SceneTextureSlot raw = StoredHeights(700, 600, 3);
    raw.encodedData.clear();
    raw.picture.EditHeld().pixels = MakePicture(700, 600, true, 3).pixels;
    SceneTextureSlot cut = raw;
    cut.picture.EditHeld().pixels.pop_back();
    SceneTextureSlot damaged = StoredHeights(100, 100, 3);
    damaged.encodedData = damaged.encodedData.Part(0, damaged.encodedData.size() / 2);
    SceneTextureSlot huge = StoredHeights(100, 100, 3);
    huge.packedWidth = huge.packedHeight = 2'000'000'000;
    struct Case {
        const char* name;
        SceneTextureSlot slot;
        bool read;
        int width, height; // 0: the slot is free
    };
    for (Case& c : std::vector<Case>{{"small", StoredHeights(32, 32, 3), true, 0, 0},
                                     {"wide", StoredHeights(33, 20, 3), true, 33, 20},
                                     {"JPEG 2000", jp2(64, 48), true, 64, 48},
                                     {"narrow", jp2(10, 400), true, 16, 16},
                                     {"raw", raw, true, 512, 512},
                                     {"cut", cut, false, 0, 0},
                                     {"damaged", damaged, false, 0, 0},
                                     {"huge", huge, false, 0, 0}}) {
        EXPECT_EQ(DecodeBumpSlot(c.slot, limitPicturesTo512), c.read) << c.name;
        EXPECT_EQ(c.slot.used, c.width != 0) << c.name;
        EXPECT_EQ(c.slot.picture->width, c.width) << c.name;
        EXPECT_EQ(c.slot.picture->height, c.height) << c.name;
    }
}

// The project can still be saved with what it holds.
TEST_F(TextureLoadingTest, DamagedTexture) {
    SceneTextureSlot slot = StoredTexture(100, 100, 3);
    slot.encodedData = slot.encodedData.Part(0, 60);
    slot.averageColor = 0x332211;
    EXPECT_FALSE(DecodeTextureSlot(slot, 0, false));
    EXPECT_EQ(slot.picture->width, 16);
    EXPECT_EQ(slot.picture.Held()->pixels[0], 0x11);
    EXPECT_EQ(slot.picture.Held()->pixels[2], 0x33);
    EXPECT_EQ(slot.encodedData.size(), 60u);
}

TEST_F(TextureLoadingTest, Previews) {
    for (const auto& [height, shown] : {std::pair{1100, 512}, {1000, 1000}}) {
        SceneRecord scene;
        Textures textures;
        Record(scene, textures);
        scene.textureSlots[0] = StoredTexture(1030, height, 3);
        scene.slotExtras[0].textureDetailsRequest = 3;
        ASSERT_TRUE(DecodeSlotNow(scene, 0, withoutGlowCopies));
        ShowDecodedSlot(scene, 0, withoutGlowCopies);
        EXPECT_EQ(scene.textureSlots[0].detailsState, shown == 512 ? 0 : 1);
        EXPECT_EQ(scene.textureSlots[0].detailsMode, shown == 512 ? 3 : 2);
        EXPECT_EQ(ShownPicture(scene.textureSlots[0]).height, shown);
        EXPECT_EQ(textures.size(), 1u);
    }
}
