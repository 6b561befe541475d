#include "engine/image/texture_slots.h"

#include <filesystem>
#include <map>
#include <thread>

#include "engine/image/png.h"
#include "engine/image/png_copies.h"
#include "engine/image/tests/reader_checks.h"
#include "platform/files/files.h"

namespace {

struct DeviceTexture {
    int width = 0, height = 0;
    Bytes pixels;
    bool hasAlpha = false;
};

class TextureSlots : public testing::Test {
protected:
    TextureSlots() {
        textures.textureActions = {
            .createTexture =
                [this](int texture, int width, int height, std::span<const uint8_t> rgba,
                       bool hasAlpha) {
                    EXPECT_FALSE(device.contains(texture));
                    device[texture] = {width, height, Bytes(rgba.begin(), rgba.end()), hasAlpha};
                },
            .shareTexture = [this](int texture, int source) { device[texture] = device[source]; },
            .freeTexture = [this](int texture) { device.erase(texture); },
            .setBumpMapFromHeights = [this](int slot) { renewedBumps.push_back(slot); },
            .textureSlotsChanged = {},
        };
        std::string name = (std::filesystem::temp_directory_path() / "texturesXXXXXX").string();
        EXPECT_NE(mkdtemp(name.data()), nullptr);
        folder = name + "/";
    }
    ~TextureSlots() override { std::filesystem::remove_all(folder); }

    SceneTextureSlot& Slot(int slot) { return textures.textureSlots[slot]; }

    SceneTextures textures;
    std::map<int, DeviceTexture> device;
    std::vector<int> renewedBumps;
    std::string folder;
};

Bytes AlphaOf(const Bytes& pixels) {
    Bytes alpha;
    for (size_t i = 3; i < pixels.size(); i += 4) {
        alpha.push_back(pixels[i]);
    }
    return alpha;
}

// True when the PNG copy holds these pixels.
bool StoresPixels(const SceneTextureSlot& slot) {
    ImageBuffer stored;
    return LoadPngMemory(slot.encodedData, stored, 6,
                         static_cast<uint8_t>(slot.opacity * 255 / 100)) &&
           stored.pixels == slot.picture.Held()->pixels && stored.width == slot.picture->width;
}

} // namespace

TEST_F(TextureSlots, FileWithOpacity) {
    const Bytes file =
        ConvertPicture(MakeTestPicture(130, 50), "tga", "-type TrueColor -orient TopLeft");
    ASSERT_TRUE(SaveWholeFile(folder + "wall.TGA", file));
    ASSERT_EQ(TextureImageAddFile(textures, folder + "Wall.tga", {.opacity = 50}), 0);
    EXPECT_EQ(Slot(0).picture->width, 256);
    EXPECT_EQ(Slot(0).picture->height, 128);
    EXPECT_THAT(AlphaOf(Slot(0).picture.Held()->pixels), testing::Each(127));
    EXPECT_TRUE(StoresPixels(Slot(0)));
    EXPECT_EQ(device[0].pixels, Slot(0).picture.Held()->pixels);
    EXPECT_TRUE(device[0].hasAlpha);
    EXPECT_EQ(device.size(), 1);
}

TEST_F(TextureSlots, FailedLoadsChangeNothing) {
    ASSERT_TRUE(TextureImageSet(textures, 3, MakeTestPicture(8, 8), {}));
    const Bytes before = Slot(3).picture.Held()->pixels;
    ASSERT_TRUE(SaveWholeFile(folder + "damaged.bmp", Bytes{'B', 'M', 1}));
    for (const char* name : {"damaged.bmp", "missing.png", "missing"}) {
        EXPECT_FALSE(TextureImageLoad(textures, 3, folder + name, {}));
        EXPECT_EQ(TextureImageAddFile(textures, folder + name, {}), -1);
    }
    EXPECT_FALSE(TextureImageFromPixels(textures, 3, Bytes(15), 2, 2, {}));
    EXPECT_EQ(Slot(3).picture.Held()->pixels, before);
    EXPECT_FALSE(Slot(0).used);

    for (SceneTextureSlot& slot : textures.textureSlots) {
        slot.used = true;
    }
    EXPECT_EQ(TextureImageAddFile(textures, "BLENDER", {}), -1);
}

TEST_F(TextureSlots, GeneratedPictures) {
    ASSERT_EQ(TextureImageAddFile(textures, "BLENDER", {}), 0);
    ASSERT_EQ(TextureImageAddFile(textures, "BLENDER", {}), 1);
    EXPECT_EQ(Slot(0).picture->width, 256);
    EXPECT_EQ(Bytes(&Slot(0).picture.Held()->pixels[0], &Slot(0).picture.Held()->pixels[4]),
              (Bytes{160, 66, 114, 255}));
    EXPECT_EQ(
        Bytes(&Slot(0).picture.Held()->pixels[32 * 4], &Slot(0).picture.Held()->pixels[33 * 4]),
        (Bytes{240, 99, 171, 255}));
    EXPECT_NE(Slot(1).picture.Held()->pixels, Slot(0).picture.Held()->pixels);

    ASSERT_TRUE(TextureImageBlank(textures, 0, 64));
    EXPECT_EQ(Slot(0).picture.Held()->pixels, Bytes(64 * 64 * 4, 255));
    EXPECT_TRUE(Slot(0).generated);
    EXPECT_FALSE(device[0].hasAlpha);
}

TEST_F(TextureSlots, StoredCopyBringsBackThePicture) {
    ASSERT_TRUE(TextureImageSet(textures, 0, MakeTestPicture(8, 8), {.opacity = 20}));
    ASSERT_TRUE(TextureImageSet(textures, 1, MakeTestPicture(8, 8, true), {}));
    const Bytes ownAlpha = AlphaOf(Slot(1).picture.Held()->pixels);
    for (const int slot : {0, 1}) {
        Slot(slot).storedFlags = 2;
        Slot(slot).picture.EditHeld().pixels.clear();
        ASSERT_TRUE(TextureImageUploadStored(textures, slot, {.opacity = 100}));
        EXPECT_EQ(Slot(slot).storedFlags, 2);
    }
    EXPECT_THAT(AlphaOf(device[0].pixels), testing::Each(255));
    EXPECT_FALSE(device[0].hasAlpha);
    EXPECT_EQ(AlphaOf(device[1].pixels), ownAlpha);
    ASSERT_TRUE(TextureImageUploadStored(textures, 1, {.opacity = 40}, true));
    EXPECT_THAT(AlphaOf(device[1].pixels), testing::Each(102));

    Slot(0).encodedData = Slot(0).encodedData.Part(0, 3);
    EXPECT_FALSE(TextureImageUploadStored(textures, 0, {.opacity = 50}));
    EXPECT_EQ(Slot(0).opacity, 100);
    EXPECT_EQ(Slot(0).picture.Held()->pixels.size(), 8 * 8 * 4);
}

TEST_F(TextureSlots, PaintingKeepsTheSettings) {
    const TextureSettings settings = {
        .opacity = 50, .glowMode = 3, .red = 8, .green = 4, .blue = 1};
    ASSERT_TRUE(TextureImageSet(textures, 2, MakeTestPicture(8, 8), settings));
    Slot(2).jp2Data = {1};
    SceneTextureSlot& bump = textures.bumpSlots[2];
    bump.used = true;
    ASSERT_TRUE(CreateImage(bump.picture.EditHeld(), 8, 8, true));
    bump.encodedData = {1};

    Slot(2).picture.EditHeld().pixels[0] = 77;
    TextureImageEncodePng(textures, 2);
    EXPECT_EQ(Slot(2).opacity, 50);
    EXPECT_EQ(Slot(2).glowMode, 3);
    EXPECT_EQ(Slot(2).glowParam, 0x148);
    EXPECT_FALSE(Slot(2).picture->hasAlpha);
    EXPECT_TRUE(Slot(2).jp2Data.empty()) << "it holds the old picture";
    EXPECT_TRUE(StoresPixels(Slot(2)));
    EXPECT_EQ(device[2].pixels[0], 77);
    EXPECT_EQ(renewedBumps, std::vector<int>{2});
    EXPECT_TRUE(bump.encodedData.empty());

    Slot(2).picture.EditHeld().pixels[7] = 0;
    TextureImageEncodePng(textures, 2);
    EXPECT_TRUE(Slot(2).picture->hasAlpha);
    EXPECT_EQ(device[2].pixels[7], 0);

    const SharedBytes stored = Slot(2).encodedData;
    Slot(2).picture.EditHeld().pixels.clear(); // as after loading
    TextureImageEncodePng(textures, 2);
    EXPECT_EQ(Slot(2).encodedData, stored);
}

TEST_F(TextureSlots, GlowCopies) {
    textures.glowTextures = true;
    ASSERT_TRUE(TextureImageSet(textures, 0, MakeTestPicture(8, 8), {}));
    EXPECT_EQ(device[glowTextureOffset].pixels, device[0].pixels);
    ASSERT_TRUE(TextureImageSet(textures, 0, MakeTestPicture(8, 8), {.glowMode = 3}));
    EXPECT_EQ(device[glowTextureOffset].pixels[4], 0);
    EXPECT_NE(device[0].pixels[4], 0);
}

// Slots are filled again, copied and emptied while their pictures are being encoded.
TEST_F(TextureSlots, ThreadedEncoding) {
    SetThreadedPngEncoding(textures, true);
    for (int round = 0; round < 2; round++) {
        for (int slot = 0; slot < 30; slot++) {
            ASSERT_TRUE(
                TextureImageSet(textures, slot, MakeTestPicture(64 + slot, 32 + round), {}));
        }
    }
    Slot(30) = Slot(29);
    Slot(0) = SceneTextureSlot();
    EXPECT_TRUE(TextureImageUploadStored(textures, 1, {}));
    SetThreadedPngEncoding(textures, false);
    for (int slot = 1; slot <= 30; slot++) {
        EXPECT_EQ(Slot(slot).picture->height, 33);
        EXPECT_TRUE(StoresPixels(Slot(slot))) << slot;
    }
    EXPECT_TRUE(Slot(0).encodedData.empty());
}

// As after an import, while the user works on.
TEST_F(TextureSlots, CopiesComeWithTheFrames) {
    textures.threadedPngEncoding = true;
    for (int slot = 0; slot < 3; slot++) {
        ASSERT_TRUE(TextureImageSet(textures, slot, MakeTestPicture(64 + slot, 32), {}));
    }
    while (!textures.pngEncodings.empty()) {
        TakePngCopies(textures);
        std::this_thread::yield();
    }
    for (int slot = 0; slot < 3; slot++) {
        EXPECT_TRUE(StoresPixels(Slot(slot))) << slot;
    }
}

TEST(EditSlotPixels, CopiesKeepTheirPicture) {
    SceneTextures textures;
    ASSERT_TRUE(TextureImageBlank(textures, 0, 8));
    SceneTextureSlot& slot = textures.textureSlots[0];
    for (const bool wereLetGo : {false, true}) {
        SceneTextureSlot painted = slot;
        if (wereLetGo) {
            painted.picture.EditHeld().pixels.clear();
        }
        EditSlotPixels(painted).pixels.at(0) = 7;
        EXPECT_EQ(painted.picture.Held()->pixels[1], 255);
        EXPECT_FALSE(HasStoredCopy(painted)) << "the old picture would be saved";
        EXPECT_EQ(slot.picture.Held()->pixels[0], 255);
    }
}
