#include "tools/projects/island_sky.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/image/png.h"
#include "engine/math/vectors.h"
#include "tools/projects/island_noise.h"

namespace {

constexpr float pi = std::numbers::pi_v<float>;
constexpr float sunHeading = 0.604f; // of a full turn
constexpr float sunHeight = 0.12f;   // of a half turn, above the horizon

// Around the horizon from 0 to 1, and up from it to 0.5.
Vec3 ColourOfSky(float around, float height) {
    constexpr Vec3 horizon = {255, 206, 150}, low = {240, 176, 150}, high = {112, 142, 186},
                   top = {62, 92, 148}, cloud = {255, 214, 186}, shade = {176, 146, 164};
    Vec3 colour = Mix(horizon, low, Smooth(0, 0.07f, height));
    colour = Mix(colour, high, Smooth(0.04f, 0.2f, height));
    colour = Mix(colour, top, Smooth(0.15f, 0.5f, height));

    const float aside = std::abs(std::remainder(around - sunHeading, 1.0f));
    const float distance = std::hypot(2 * aside * std::cos(height * pi), height - sunHeight);
    colour += Vec3{110, 70, 10} * std::exp(-11 * distance);

    // Streaks that follow each other around the whole sky.
    const float angle = 2 * pi * around, far = 1 / (0.08f + height);
    const float wisps = Spots(0.5f * far * std::cos(angle) + 9, 1.3f * far * std::sin(angle));
    const float cover =
        Smooth(0.5f, 0.78f, wisps) * Smooth(0.01f, 0.06f, height) * Smooth(0.5f, 0.2f, height);
    colour = Mix(colour, Mix(cloud, shade, Smooth(0.6f, 0.85f, wisps)), 0.75f * cover);
    return Mix(colour, {255, 246, 214}, Smooth(0.018f, 0.014f, distance));
}

} // namespace

std::vector<uint8_t> PaintEveningSky() {
    constexpr int width = 1024, height = 512;
    ImageBuffer picture;
    if (!CreateImage(picture, width, height)) {
        return {};
    }
    for (int i = 0; i < width * height; i++) {
        const float up = 0.5f - (static_cast<float>(i / width) + 0.5f) / height;
        const Vec3 colour = ColourOfSky(static_cast<float>(i % width) / width, std::max(up, 0.0f));
        PaintPixel(&picture.pixels[size_t{4} * i], colour);
    }
    return EncodePngRgb(picture, 1);
}
