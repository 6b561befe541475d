#include "engine/render/textures.h"

#include "engine/image/texture_slots.h"
#include "engine/render/tests/device_test.h"
#include "platform/basics/random.h"
#include "platform/gpu/recording_gpu.h"

namespace {

std::vector<uint8_t> Noise(int width, int height, uint32_t seed = 1) {
    RandomGenerator random = {seed};
    std::vector<uint8_t> pixels(size_t{4} * width * height);
    for (uint8_t& byte : pixels) {
        byte = static_cast<uint8_t>(NextRandom(random));
    }
    return pixels;
}

class Textures : public ::testing::Test {
protected:
    Textures() {
        device.gpu = std::make_unique<RecordingGpuDevice>();
        device.renderStateCache[cachedMaximumTextureSize] = 8192;
    }

    const GpuTexture* At(int index) {
        const TextureSlot* slot = GetTextureSlot(*device.textures, index);
        return slot != nullptr ? slot->texture.get() : nullptr;
    }

    std::vector<std::vector<uint8_t>> LevelsAt(int index) {
        return static_cast<const RecordedTexture*>(At(index))->pixels;
    }

    void Fill(int index) { CreateTextureSquare(device, index, 1, Noise(1, 1), 1, 0); }

    RenderDevice device;
};

} // namespace

TEST_F(Textures, SizesAndLevels) {
    struct Case {
        int width, height, flags;
        int expectedWidth, expectedHeight, expectedLevels;
    };
    for (const Case& c :
         {Case{256, 256, textureMipmaps, 256, 256, 8}, Case{256, 4, textureMipmaps, 256, 4, 2},
          Case{3, 3, textureMipmaps, 3, 3, 1}, Case{256, 256, 5, 256, 256, 1},
          Case{10000, 100, 0, 8192, 100, 1}}) {
        CreateTexture(device, 7, c.width, c.height, Noise(50, 20), 50, 20, c.flags);
        ASSERT_NE(At(7), nullptr);
        EXPECT_EQ(At(7)->width, c.expectedWidth);
        EXPECT_EQ(At(7)->height, c.expectedHeight);
        EXPECT_EQ(At(7)->levels, c.expectedLevels);
    }
    SetRenderState(device, renderNewTextures, 15); // all textures get smaller versions
    CreateTextureSquare(device, 7, 64, Noise(64, 64), 64, 0);
    EXPECT_EQ(At(7)->levels, 6);
}

TEST_F(Textures, DataIsStretched) {
    const std::vector<uint8_t> data = {10, 0, 0, 0, 20, 0, 0, 0};
    CreateTexture(device, 0, 1024, 1, data, 2, 1, 0);
    const std::vector<uint8_t> pixels = LevelsAt(0)[0];
    EXPECT_EQ(pixels[4 * 511], 10);
    EXPECT_EQ(pixels[4 * 512], 20);
    EXPECT_EQ(pixels[4 * 1023], 20);
}

// Sums of neighbours by hand: the corner counts six times, an edge five times, the rest four times.
TEST_F(Textures, SmallerVersions) {
    std::vector<uint8_t> data(4 * 16);
    const auto set = [&data](int x, int y, uint8_t value) {
        std::fill_n(data.begin() + 4 * (4 * y + x), 4, value);
    };
    set(0, 0, 80);
    set(1, 2, 40);
    set(2, 1, 16);
    set(2, 2, 100);
    CreateTexture(device, 0, 4, 4, data, 4, 4, textureMipmaps);
    const std::vector<uint8_t> smaller = LevelsAt(0)[1];
    ASSERT_EQ(smaller.size(), 16u);
    EXPECT_EQ(smaller[0], 60);     // 6 * 80 / 8
    EXPECT_EQ(smaller[4 + 3], 2);  // 16 / 8
    EXPECT_EQ(smaller[2 * 4], 5);  // 40 / 8
    EXPECT_EQ(smaller[3 * 4], 57); // (4 * 100 + 40 + 16) / 8
}

// Painting must leave the same pixels as a texture made anew, and upload little.
TEST_F(Textures, PaintedRectanglesReachAllLevels) {
    constexpr int width = 67;
    constexpr int height = 45;
    struct Case {
        int x, y, w, h;
    };
    for (const Case& c : {Case{0, 0, 1, 1}, Case{66, 44, 1, 1}, Case{13, 8, 5, 4},
                          Case{0, 20, width, 3}, Case{-3, -2, 10, 10}, Case{60, 40, 20, 20},
                          Case{-5, -5, 100, 100}, Case{67, 0, 5, 5}, Case{2147483647, 0, 1, 1}}) {
        std::vector<uint8_t> picture = Noise(width, height);
        CreateTexture(device, 0, width, height, picture, width, height, textureMipmaps);
        const std::vector<uint8_t> paint = Noise(c.w, c.h, 99);
        UpdateTextureRectFromData(device, 0, c.x, c.y, c.w, c.h, paint);
        for (int y = 0; y < height; y++) {
            for (int x = 0; x < width; x++) {
                if (x >= c.x && y >= c.y && x - c.x < c.w && y - c.y < c.h) {
                    std::copy_n(paint.begin() + 4 * ((y - c.y) * c.w + x - c.x), 4,
                                picture.begin() + 4 * (y * width + x));
                }
            }
        }
        CreateTexture(device, 1, width, height, picture, width, height, textureMipmaps);
        EXPECT_EQ(LevelsAt(0), LevelsAt(1)) << c.x << ' ' << c.y;
    }

    CreateTextureSquare(device, 0, 1024, Noise(1024, 1024), 1024, textureMipmaps);
    auto& calls = static_cast<RecordingGpuDevice&>(*device.gpu).calls;
    calls.clear();
    UpdateTextureRectFromData(device, 0, 500, 500, 16, 16, Noise(16, 16));
    int uploaded = 0;
    for (const GpuCall& call : calls) {
        uploaded += call.area.width * call.area.height;
    }
    EXPECT_LT(uploaded, 500);
}

TEST_F(Textures, WildArgumentsChangeNothing) {
    Fill(5);
    const GpuTexture* texture = At(5);
    const std::vector<std::vector<uint8_t>> levels = LevelsAt(5);
    const std::vector<uint8_t> data = Noise(4, 4);
    CreateTexture(device, 5, 4, 4, data, 5, 4, 0); // too little data
    CreateTexture(device, 5, 0, 4, data, 4, 4, 0);
    CreateTexture(device, 5, 4, 4, data, -4, -4, 0);
    UpdateTextureRectFromData(device, 5, 0, 0, 65536, 65536, data);
    UpdateTextureRectFromData(device, 5, 0, 0, -1, -1, data);
    EXPECT_EQ(At(5), texture);
    EXPECT_EQ(LevelsAt(5), levels);
    for (const int index : {-1, textureTableSize}) {
        Fill(index);
        ShareTexture(device, index, 5);
        FreeTexture(device, index);
        UpdateTextureRectFromData(device, index, 0, 0, 1, 1, data);
        EXPECT_FALSE(TextureExists(device, index));
        EXPECT_EQ(GetTextureMaterial(device, index), nullptr);
    }
}

TEST_F(Textures, FreeNumbersAreFound) {
    Fill(0);
    Fill(2);
    EXPECT_EQ(CreateTextureNextFree(device, 1, Noise(1, 1), 1, 0), 1);
    EXPECT_EQ(CreateTextureNextFree(device, 1, Noise(1, 1), 1, 0), 3);
    for (int i = 4; i < textureTableSize; i++) {
        Fill(i);
    }
    EXPECT_EQ(CreateTextureNextFree(device, 1, Noise(1, 1), 1, 0), -1);
}

TEST_F(Textures, SharedTexturesOutliveTheirSource) {
    Fill(0);
    GetTextureMaterial(device, 0)->power = 5;
    ShareTexture(device, 2048, 0);
    const GpuTexture* texture = At(0);
    Fill(0);
    EXPECT_NE(At(0), texture);
    EXPECT_EQ(At(2048), texture);
    EXPECT_EQ(GetTextureMaterial(device, 2048)->power, 5);
    FreeTexture(device, 2048);
    EXPECT_TRUE(TextureExists(device, 0));
    ShareTexture(device, 0, 2048); // shows what the source shows: nothing
    EXPECT_FALSE(TextureExists(device, 0));
}

TEST_F(Textures, NamedGroupsAreFreedAlone) {
    Fill(0);
    SetTextureTableName(device, "FONTS");
    Fill(1);
    SetTextureTableName(device, "ICONS");
    Fill(2);
    FreeAllTextures(device);
    EXPECT_TRUE(TextureExists(device, 0) && TextureExists(device, 1));
    EXPECT_FALSE(TextureExists(device, 2));

    // Each table has its own textures, and a name only while it is current.
    const std::shared_ptr<TextureManager> first = device.textures;
    SetTextureTable(device, std::make_shared<TextureManager>());
    EXPECT_FALSE(TextureExists(device, 0));
    SetTextureTable(device, first);
    EXPECT_EQ(TextureTableName(device), "");
    FreeAllTextures(device);
    EXPECT_FALSE(TextureExists(device, 0) || TextureExists(device, 1));
}

// Also those of a scene that isn't shown at the moment.
TEST_F(Textures, NewGpuGetsAllTextures) {
    CreateTextureSquare(device, 0, 8, Noise(8, 8), 8, textureMipmaps);
    ShareTexture(device, 1, 0);
    const GpuTexture* lost = At(0);
    const std::vector<std::vector<uint8_t>> levels = LevelsAt(0);
    const std::shared_ptr<TextureManager> scene = device.textures;
    SetTextureTable(device, std::make_shared<TextureManager>());
    Fill(2);
    const std::unique_ptr<GpuDevice> old = std::move(device.gpu);
    device.gpu = std::make_unique<RecordingGpuDevice>();
    const std::shared_ptr<GpuTexture> kept = scene->slots[0].texture; // so that no address returns
    RestoreTextures(device);
    EXPECT_TRUE(TextureExists(device, 2));
    SetTextureTable(device, scene);
    EXPECT_NE(At(0), lost);
    EXPECT_EQ(At(0), At(1));
    EXPECT_EQ(LevelsAt(0), levels);
}

TEST_F(Textures, SceneTexturesAreShown) {
    SceneTextures scene;
    ConnectTextureActions(device, scene.textureActions);
    scene.glowTextures = true;
    ASSERT_TRUE(TextureImageBlank(scene, 3, 128));
    ASSERT_TRUE(TextureExists(device, 3));
    EXPECT_EQ(At(3)->width, 128);
    EXPECT_EQ(At(3 + glowTextureOffset), At(3));
    EXPECT_EQ(LevelsAt(3)[0][0], 255);
}

// Draws see the texture as it was when they were made; the driver's checks stay silent.
TEST_F(DeviceTest, PaintedTexturesAreDrawn) {
    CreateTextureSquare(device, 0, 64, Noise(64, 64), 64, textureMipmaps);
    SetCurrentTexture(device, 0);
    const auto left = MakeRectangle(device, bufferPosition | bufferColor | bufferMap, -1, 1, 0, -1);
    const auto right = MakeRectangle(device, bufferPosition | bufferColor | bufferMap, 0, 1, 1, -1);
    UpdateTextureRectFromData(device, 0, 0, 0, 64, 64, std::vector<uint8_t>(64 * 64 * 4, 255));
    Draw(device, *left);
    UpdateTextureRectFromData(device, 0, 8, 0, 30, 64, std::vector<uint8_t>(30 * 64 * 4, 51));
    Draw(device, *right);
    EXPECT_EQ(At(8, 32), (Pixel{255, 255, 255, 255}));
    EXPECT_EQ(At(33, 32), (Pixel{255, 255, 255, 255}));
    EXPECT_EQ(At(40, 32), (Pixel{51, 51, 51, 51}));

    const TextureSlot& slot = *GetTextureSlot(*device.textures, 0);
    for (int level = 0; level < slot.texture->levels; level++) {
        EXPECT_EQ(device.gpu->ReadTexture(*slot.texture, level), (*slot.pixels)[level]);
    }
}
