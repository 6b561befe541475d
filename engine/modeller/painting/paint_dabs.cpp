#include "engine/modeller/painting/paint_dabs.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "platform/basics/convert.h"

namespace {

uint8_t ByteOf(float value) {
    return static_cast<uint8_t>(std::clamp(value, 0.0f, 255.0f));
}

struct Paint {
    std::array<float, 3> bytes, normalised; // of the colour, to 255; of equal brightness
    float strength = 1, force = 1;          // 0 to 1; -1 to 1
    PaintEffect effect = PaintEffect::Colour;
};

Paint MakePaint(const PaintBrush& brush) {
    const Vec3 colour = brush.paintColour * 255;
    const float grey = (3 * colour.x + 6 * colour.y + colour.z) / 10;
    const Vec3 normalised = grey > 0 ? colour * (255 / grey) : Vec3();
    return {.bytes = {colour.x, colour.y, colour.z},
            .normalised = {normalised.x, normalised.y, normalised.z},
            .strength = brush.paintStrength,
            .force = (brush.paintStrength - 0.5f) * 2,
            .effect = brush.effect};
}

// nearness: 1 in the middle of the brush, 0 at its rim.
void PaintTexel(uint8_t* texel, const Paint& paint, float nearness) {
    constexpr float littlePart = 0.1f, tintPart = 1.0f / 32, alphaStep = 16;
    if (paint.effect == PaintEffect::Alpha) {
        texel[3] = ByteOf(static_cast<float>(texel[3]) + nearness * paint.force * alphaStep);
        return;
    }
    float part = nearness;
    if (paint.effect != PaintEffect::Tint) {
        part *= paint.effect == PaintEffect::Colour ? paint.strength : paint.strength * littlePart;
    }
    const auto brightest = static_cast<float>(std::max({texel[0], texel[1], texel[2]}));
    for (int channel = 0; channel < 3; channel++) {
        const float old = texel[channel];
        float wanted = paint.bytes[channel];
        if (paint.effect == PaintEffect::Colorize) {
            wanted = paint.normalised[channel] * brightest / 255;
        } else if (paint.effect != PaintEffect::Colour) {
            wanted = std::trunc(old + paint.bytes[channel] * paint.force * tintPart);
        }
        // Rounded: a colour that is painted over itself stays.
        texel[channel] = ByteOf(std::round(old + (wanted - old) * part));
    }
}

[[maybe_unused]] bool IsMaskOf(const PaintMask& mask, const ImageBuffer& picture) {
    const PictureRect& area = mask.area;
    const size_t texels = size_t{1} * std::max(area.width, 0) * std::max(area.height, 0);
    return mask.isOpen.size() == texels &&
           (mask.nearness.empty() || mask.nearness.size() == texels) && area.x >= 0 &&
           area.y >= 0 && area.x + area.width <= picture.width &&
           area.y + area.height <= picture.height;
}

// paint(pixel, nearness) for each open texel within the radius.
template <typename Function>
void ForEachTexel(const ImageBuffer& picture, const PaintMask& mask, Texel middle, int radius,
                  Function paint) {
    assert(IsMaskOf(mask, picture));
    const PictureRect& area = mask.area;
    for (int y = 0; y < area.height; y++) {
        const auto dy = static_cast<float>(area.y + y - middle.y);
        for (int x = 0; x < area.width; x++) {
            const size_t place = size_t{1} * y * area.width + x;
            const auto dx = static_cast<float>(area.x + x - middle.x);
            const float nearness =
                mask.nearness.empty()
                    ? 1 - std::sqrt(dx * dx + dy * dy) / static_cast<float>(std::max(radius, 1))
                    : mask.nearness[place];
            if (nearness > 0 && radius > 0 && mask.isOpen[place] != 0) {
                paint(size_t{1} * (area.y + y) * picture.width + area.x + x, nearness);
            }
        }
    }
}

} // namespace

void PaintColourDab(ImageBuffer& picture, const PaintMask& mask, Texel middle,
                    const PaintBrush& brush) {
    const Paint paint = MakePaint(brush);
    ForEachTexel(picture, mask, middle, brush.brushRadius, [&](size_t pixel, float nearness) {
        PaintTexel(&picture.pixels[4 * pixel], paint, nearness);
    });
}

void PaintMaskedTexels(ImageBuffer& picture, const PaintMask& mask, const PaintBrush& brush) {
    assert(IsMaskOf(mask, picture));
    const Paint paint = MakePaint(brush);
    for (int y = 0; y < mask.area.height; y++) {
        for (int x = 0; x < mask.area.width; x++) {
            if (mask.isOpen[size_t{1} * y * mask.area.width + x] != 0) {
                const size_t pixel =
                    size_t{1} * (mask.area.y + y) * picture.width + mask.area.x + x;
                PaintTexel(&picture.pixels[4 * pixel], paint, 1);
            }
        }
    }
}

void PaintBumpDab(ImageBuffer& heights, const PaintMask& mask, Texel middle,
                  const PaintBrush& brush) {
    constexpr float highestStep = 24;
    const float step =
        std::trunc(brush.paintColour.x * highestStep) * (brush.paintStrength > 0.5f ? 1.0f : -1.0f);
    ForEachTexel(heights, mask, middle, brush.brushRadius, [&](size_t pixel, float nearness) {
        uint8_t& height = heights.pixels[pixel];
        height = ByteOf(static_cast<float>(height) + step * nearness);
    });
}

void SmoothHeightMap(ImageBuffer& heights) {
    assert(heights.pixels.size() == size_t{1} * heights.width * heights.height);
    constexpr int reach = 3, side = 2 * reach + 1;
    constexpr int weights[side][side] = {
        {0, 1, 1, 2, 1, 1, 0}, {1, 2, 3, 5, 3, 2, 1}, {1, 3, 5, 6, 5, 3, 1}, {2, 5, 6, 8, 6, 5, 2},
        {1, 3, 5, 6, 5, 3, 1}, {1, 2, 3, 5, 3, 2, 1}, {0, 1, 1, 2, 1, 1, 0}};
    std::vector<uint8_t> smooth(heights.pixels.size());
    for (int y = 0; y < heights.height; y++) {
        for (int x = 0; x < heights.width; x++) {
            int sum = 0, weightSum = 0;
            for (int row = std::max(y - reach, 0); row <= std::min(y + reach, heights.height - 1);
                 row++) {
                const int* weightRow = weights[row - y + reach];
                const uint8_t* line = &heights.pixels[size_t{1} * row * heights.width];
                for (int column = std::max(x - reach, 0);
                     column <= std::min(x + reach, heights.width - 1); column++) {
                    const int weight = weightRow[column - x + reach];
                    sum += weight * line[column];
                    weightSum += weight;
                }
            }
            smooth[size_t{1} * y * heights.width + x] = static_cast<uint8_t>(sum / weightSum);
        }
    }
    heights.pixels = std::move(smooth);
}
