#include "engine/render/builtin_pictures.h"

#include <algorithm>
#include <cmath>

#include "engine/math/vectors.h"
#include "platform/jobs/jobs.h"

namespace {

// ---- Shapes, as distances in pixels: negative inside

float Circle(Vec2 at, Vec2 centre, float radius) {
    return std::hypot(at.x - centre.x, at.y - centre.y) - radius;
}

float RoundedBox(Vec2 at, Vec2 centre, Vec2 halfSize, float corner) {
    const float x = std::abs(at.x - centre.x) - halfSize.x + corner;
    const float y = std::abs(at.y - centre.y) - halfSize.y + corner;
    return std::hypot(std::max(x, 0.0f), std::max(y, 0.0f)) + std::min(std::max(x, y), 0.0f) -
           corner;
}

// How much of a pixel at this distance lies inside.
float Coverage(float distance) {
    return std::clamp(0.5f - distance, 0.0f, 1.0f);
}

std::array<uint8_t, 4> ToPixel(const Vec3& colour, float alpha) {
    const auto byte = [](float part) {
        return static_cast<uint8_t>(std::clamp(part, 0.0f, 1.0f) * 255 + 0.5f);
    };
    return {byte(colour.x), byte(colour.y), byte(colour.z), byte(alpha)};
}

// The shape in its colour, with a dark edge that shows on light grounds.
std::array<uint8_t, 4> IconPixel(float distance, const Vec3& colour) {
    constexpr float edge = 9;
    const float inside = Coverage(distance);
    return ToPixel(colour * inside + Vec3{0.1f, 0.1f, 0.1f} * (1 - inside),
                   Coverage(distance - edge));
}

Vec2 PixelCentre(int x, int y) {
    return {static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f};
}

// ---- The landscape

constexpr int landscapeSize = 1024;
constexpr float pi = 3.14159265f;

float RandomAt(int x, int y) {
    uint32_t mixed =
        static_cast<uint32_t>(x) * 0x9E3779B1u ^ static_cast<uint32_t>(y) * 0x85EBCA77u;
    mixed = (mixed ^ mixed >> 15) * 0x2C1B3C6Du;
    mixed = (mixed ^ mixed >> 12) * 0x297A2D39u;
    return static_cast<float>(mixed >> 8) / static_cast<float>(1 << 24);
}

float SmoothNoise(Vec2 at) {
    const float left = std::floor(at.x);
    const float top = std::floor(at.y);
    const auto ease = [](float part) { return part * part * (3 - 2 * part); };
    const float right = ease(at.x - left);
    const float down = ease(at.y - top);
    const int x = static_cast<int>(left);
    const int y = static_cast<int>(top);
    return std::lerp(std::lerp(RandomAt(x, y), RandomAt(x + 1, y), right),
                     std::lerp(RandomAt(x, y + 1), RandomAt(x + 1, y + 1), right), down);
}

// Noise in ever smaller waves, 0 to 1.
float CloudNoise(Vec2 at) {
    float sum = 0;
    float share = 0.5f;
    for (int i = 0; i < 5; i++) {
        sum += share * SmoothNoise(at);
        at = {at.x * 2.03f + 17, at.y * 2.03f + 5};
        share /= 2;
    }
    return sum;
}

Vec3 Mix(const Vec3& a, const Vec3& b, float share) {
    return a + (b - a) * std::clamp(share, 0.0f, 1.0f);
}

Vec3 SkyColour(const Vec3& direction) {
    constexpr Vec3 horizon = {0.74f, 0.84f, 0.93f};
    constexpr Vec3 zenith = {0.16f, 0.36f, 0.72f};
    constexpr Vec3 cloud = {0.97f, 0.97f, 0.98f};
    constexpr Vec3 sun = {0.6f, 0.62f, -0.5f};
    constexpr float cloudHeight = 1.6f;
    const float up = direction.y;
    const Vec3 blue = Mix(horizon, zenith, std::sqrt(up) * 1.1f);
    const Vec2 above = {direction.x * cloudHeight / (up + 0.12f),
                        direction.z * cloudHeight / (up + 0.12f)};
    const float density = (CloudNoise(above) - 0.48f) * 3.5f * std::min(up * 5, 1.0f);
    const float towardsSun = std::max(Vec3Dot(direction, sun) / Vec3Length(sun), 0.0f);
    return Mix(blue, cloud, density) + Vec3{1, 0.9f, 0.7f} * (0.9f * std::pow(towardsSun, 400.0f)) +
           Vec3{0.2f, 0.17f, 0.1f} * std::pow(towardsSun, 12.0f);
}

Vec3 LandscapeColour(float compass, float elevation) {
    constexpr Vec3 farHill = {0.45f, 0.56f, 0.6f};
    constexpr Vec3 nearHill = {0.24f, 0.36f, 0.2f};
    constexpr Vec3 ground = {0.3f, 0.36f, 0.2f};
    const float farRidge = 0.05f + 0.025f * std::sin(3 * compass) +
                           0.012f * std::sin(11 * compass + 1) + 0.005f * std::sin(29 * compass);
    const float nearRidge =
        0.012f + 0.018f * std::sin(2 * compass + 2) + 0.006f * std::sin(17 * compass + 4);
    const Vec3 direction = {std::cos(elevation) * std::cos(compass), std::sin(elevation),
                            std::cos(elevation) * std::sin(compass)};
    if (elevation > farRidge && elevation > 0) {
        return SkyColour(direction);
    }
    if (elevation > nearRidge) {
        return farHill;
    }
    const float down = std::max(-direction.y, 0.04f);
    const float patches = CloudNoise({direction.x * 3 / down, direction.z * 3 / down});
    return Mix(nearHill, ground * (0.6f + 0.8f * patches), -elevation * 6);
}

} // namespace

std::array<uint8_t, 4> PanelPixel(int x, int y) {
    const Vec2 at = PixelCentre(x, y);
    const float shade = 0.42f - 0.12f * at.y / 256;
    return IconPixel(RoundedBox(at, {128, 128}, {118, 118}, 16), {shade, shade, shade});
}

std::array<uint8_t, 4> CameraIconPixel(int x, int y) {
    const Vec2 at = PixelCentre(x, y);
    const float body = RoundedBox(at, {98, 156}, {70, 42}, 12);
    const float reels = std::min(Circle(at, {64, 82}, 30), Circle(at, {134, 82}, 30));
    // Widens to the right.
    const float lens =
        std::max({std::abs(at.y - 156) - (at.x - 150) * 0.6f, 168 - at.x, at.x - 228});
    return IconPixel(std::min({body, reels, lens}), {0.85f, 0.9f, 1});
}

std::array<uint8_t, 4> TagIconPixel(int x, int y) {
    const Vec2 at = PixelCentre(x, y);
    const float body = RoundedBox(at, {150, 128}, {78, 56}, 10);
    // Narrows to the left.
    const float tip = std::max(std::abs(at.y - 128) - (at.x - 22) * 0.9f, at.x - 90);
    const float label = std::max(std::min(body, tip), std::abs(at.y - 128) - 56);
    return IconPixel(std::max(label, -Circle(at, {72, 128}, 13)), {1, 0.85f, 0.3f});
}

std::array<uint8_t, 4> LightIconPixel(int x, int y) {
    const Vec2 at = PixelCentre(x, y);
    const float bulb = std::min(Circle(at, {128, 98}, 66), RoundedBox(at, {128, 164}, {34, 22}, 8));
    float socket = RoundedBox(at, {128, 204}, {30, 7}, 6);
    socket = std::min(socket, RoundedBox(at, {128, 226}, {22, 7}, 6));
    return IconPixel(std::min(bulb, socket),
                     bulb < socket ? Vec3{1, 1, 0.9f} : Vec3{0.7f, 0.7f, 0.7f});
}

ImageBuffer DrawLandscape() {
    ImageBuffer picture;
    if (!CreateImage(picture, landscapeSize, landscapeSize)) {
        return picture;
    }
    ParallelFor(landscapeSize, 16, [&](int begin, int end) {
        for (int y = begin; y < end; y++) {
            uint8_t* pixel = &picture.pixels[size_t{4} * landscapeSize * y];
            const Vec2 row = PixelCentre(0, y);
            for (int x = 0; x < landscapeSize; x++, pixel += 4) {
                const float compass = PixelCentre(x, 0).x / landscapeSize * 2 * pi;
                const auto colour =
                    ToPixel(LandscapeColour(compass, (0.5f - row.y / landscapeSize) * pi), 1);
                std::ranges::copy(colour, pixel);
            }
        }
    });
    return picture;
}
