#include "editor/viewport/decal_projection.h"

#include <cmath>
#include <numbers>

#include "engine/render/tests/device_test.h"

namespace {

// A direction as a colour.
uint8_t Shade(float part) {
    return static_cast<uint8_t>(127.5f + 127 * part);
}

// What a camera at the origin sees of a sky whose colours tell the directions.
void MakeView(RenderDevice& device, int texture, const Vec3& direction) {
    constexpr int size = 128;
    Mat4 view, back;
    Mat4LookAlong(view, {}, direction, 0);
    for (int i = 0; i < 16; i++) {
        back[i] = view[i % 4 * 4 + i / 4];
    }
    std::vector<uint8_t> pixels;
    for (int i = 0; i < size * size; i++) {
        const auto across = [](int pixel) { return static_cast<float>(2 * pixel + 1) / size - 1; };
        Vec3 ray = Transformed({across(i % size), across(i / size), 1}, back);
        Vec3Normalize(ray);
        pixels.insert(pixels.end(), {Shade(ray.x), Shade(ray.y), Shade(ray.z), 255});
    }
    CreateTextureSquare(device, texture, size, pixels, size, 0);
}

} // namespace

TEST_F(DeviceTest, SixViewsMakeOnePictureOfAllDirections) {
    DecalProjection projection;
    CreateDecalProjectionBuffers(device, projection);
    VertexBuffer* const effect = projection.effDecalProjection.get();
    SetEffectMatrix(effect, "PROJ", Mat4());
    SetEffectVector3(effect, "SCALE", 2, -2, 1);
    SetEffectVector3(effect, "DECAL", -1, 1, 0);
    ClearTargetBlack(device);
    for (int i = 0; i < 6; i++) {
        const float flip = cubeFaces[i].isFlipped ? 1 : 0;
        MakeView(device, i, cubeFaces[i].direction);
        SetEffectTexture(effect, "Tex", i);
        SetEffectVector3(effect, "MAP", 1 - 2 * flip, 1 - 2 * flip, 0);
        SetEffectVector3(effect, "MAPBASE", flip, flip, 0);
        Draw(device, *projection.decalPartBuffers[i], effect);
    }
    ImageBuffer picture;
    ASSERT_TRUE(ReadBackBuffer(device, picture));
    int wrong = 0;
    for (int i = 0; i < 64 * 64; i++) {
        constexpr float pi = std::numbers::pi_v<float>;
        const float around = (static_cast<float>(i % 64) - 31.5f) / 32 * pi;
        const float up = (static_cast<float>(i / 64) - 31.5f) / 64 * pi;
        const Vec3 ray = {std::sin(around) * std::cos(up), -std::sin(up),
                          -std::cos(around) * std::cos(up)};
        const uint8_t* const pixel = &picture.pixels[4 * i];
        const int error = std::abs(pixel[0] - Shade(ray.x)) + std::abs(pixel[1] - Shade(ray.y)) +
                          std::abs(pixel[2] - Shade(ray.z));
        wrong += error > 20 ? 1 : 0;
    }
    EXPECT_LT(wrong, 64) << "only where filtering wraps round the edge of a view";
}
