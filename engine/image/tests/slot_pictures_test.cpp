#include "engine/image/slot_pictures.h"

#include <gtest/gtest.h>

#include <atomic>

#include "platform/jobs/jobs.h"

namespace {

// A texture whose pixels were let go: one row of as many shades as it is wide.
SceneTextureSlot StoredSlot(int width, uint8_t first) {
    SceneTextureSlot slot;
    ImageBuffer picture;
    EXPECT_TRUE(CreateImage(picture, width, 1));
    FillImageAlpha(picture, 255);
    for (int i = 0; i < width; i++) {
        picture.pixels[4 * i] = static_cast<uint8_t>(first + i);
    }
    slot.used = true;
    slot.encodedData = EncodeStoredPicture(picture);
    slot.picture = ImageBuffer{{}, width, 1};
    return slot;
}

} // namespace

TEST(SlotPixels, ReadOnceAndHeld) {
    SceneTextures textures;
    textures.textureSlots[3] = StoredSlot(4, 10);
    const CopyOnWrite<ImageBuffer> first = TexturePixels(textures, 3);
    ASSERT_EQ(first->pixels.size(), 16u);
    EXPECT_EQ(first->pixels[4], 11);
    EXPECT_TRUE(TexturePixels(textures, 3).IsSameAs(first)); // not decoded anew
    EXPECT_TRUE(textures.textureSlots[3].picture.Held()->pixels.empty());
    EXPECT_FALSE(textures.textureSlots[3].encodedData.empty());

    // The opacity stands for the alpha that the stored picture lacks.
    textures.textureSlots[3].opacity = 0;
    EXPECT_EQ(TexturePixels(textures, 3)->pixels[3], 0);
    textures.textureSlots[3].opacity = 100;

    // Who paints doesn't change what others hold.
    EditSlotPixels(textures.textureSlots[3]).pixels[4] = 99;
    EXPECT_EQ(first->pixels[4], 11);
    EXPECT_EQ(TexturePixels(textures, 3)->pixels[4], 99);

    textures.textureSlots[3] = StoredSlot(4, 50);
    EXPECT_EQ(TexturePixels(textures, 3)->pixels[4], 51);
    textures.textureSlots[3].used = false;
    EXPECT_TRUE(TexturePixels(textures, 3)->pixels.empty());
    EXPECT_TRUE(TexturePixels(textures, textureSlotCount)->pixels.empty());
}

TEST(SlotPixels, AlphaOfStoredPictures) {
    SceneTextureSlot slot = StoredSlot(4, 10);
    EXPECT_TRUE(HasPlainAlpha(slot));
    ImageBuffer clear;
    ASSERT_TRUE(CreateImage(clear, 4, 1));
    clear.hasAlpha = true;
    slot.encodedData = EncodeStoredPicture(clear);
    EXPECT_FALSE(HasPlainAlpha(slot));
}

// Projects can be opened with smaller pictures than they store.
TEST(SlotPixels, HaveTheSizeOfTheSlot) {
    SceneTextureSlot slot = StoredSlot(4, 10);
    EXPECT_EQ(SlotPixels(slot)->width, 4);
    slot.picture = ImageBuffer{{}, 2, 1};
    EXPECT_EQ(SlotPixels(slot)->width, 2);
    EXPECT_EQ(EditSlotPixels(slot).pixels.size(), 8u);

    slot = StoredSlot(4, 10);
    slot.picture = {}; // not known before it is decoded
    EXPECT_EQ(SlotPixels(slot)->width, 4);
}

TEST(SlotPixels, IdleOnesAreLetGo) {
    const SceneTextureSlot slot = StoredSlot(4, 10);
    const CopyOnWrite<ImageBuffer> read = SlotPixels(slot);
    const auto passFrames = [](int count) {
        for (int i = 0; i < count; i++) {
            ForgetIdlePixels();
        }
    };
    passFrames(3000);
    EXPECT_TRUE(SlotPixels(slot).IsSameAs(read));
    passFrames(3000);
    EXPECT_TRUE(SlotPixels(slot).IsSameAs(read)); // it was asked for meanwhile
    passFrames(4000);
    EXPECT_FALSE(SlotPixels(slot).IsSameAs(read));
}

// Jobs read while the interface thread draws frames.
TEST(SlotPixels, ManyThreadsAsk) {
    SceneTextures textures;
    for (int i = 0; i < 100; i++) { // more than are kept
        textures.textureSlots[i] = StoredSlot(4, static_cast<uint8_t>(i));
    }
    SlotPictures pictures(textures);
    std::atomic<int> wrong = 0;
    ParallelFor(2000, 10, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const int slot = i * 7 % 100;
            ForgetIdlePixels();
            wrong += TexturePixels(textures, slot)->pixels[4] != slot + 1 ? 1 : 0;
            wrong += pictures[slot].pixels[4] != slot + 1 ? 1 : 0;
        }
    });
    EXPECT_EQ(wrong, 0);
}
