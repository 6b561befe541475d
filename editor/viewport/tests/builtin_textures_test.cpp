#include "editor/viewport/builtin_textures.h"

#include "engine/render/tests/device_test.h"

TEST_F(DeviceTest, BuiltInTexturesAreInTheTablesThatShareThem) {
    EnsureBuiltInTextures(device);
    const uint8_t* pixel =
        &device.textures->slots[discTexture].pixels->front()[(64 * 128 + 96) * 4];
    EXPECT_EQ((Pixel{pixel[0], pixel[1], pixel[2], pixel[3]}), (Pixel{127, 127, 127, 63}));

    MakeTexture(5, {1, 2, 3, 255});
    TextureManager other;
    ShareProgramTextures(*device.textures, other);
    EXPECT_NE(GetTextureSlot(other, discTexture), nullptr);
    EXPECT_NE(GetTextureSlot(other, whiteTexture), nullptr);
    EXPECT_EQ(GetTextureSlot(other, 5), nullptr);
}
