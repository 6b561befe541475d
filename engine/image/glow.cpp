#include "engine/image/glow.h"

#include <algorithm>
#include <array>

namespace {

int GlowLevel(int value, int gain, int mode) {
    switch (mode) {
        case 1:
            return value * value * value >> 16;
        case 2:
            return value * value >> 8;
        default:
            return std::min(255, value * gain / 4);
    }
}

} // namespace

std::vector<uint8_t> ConvertImageGamma(const ImageBuffer& picture, uint16_t param, uint8_t mode) {
    if (mode < 1 || mode > 3 || picture.grey) {
        return {};
    }
    std::array<std::array<uint8_t, 256>, 3> levels;
    for (int channel = 0; channel < 3; channel++) {
        const int gain = param >> (4 * channel) & 15;
        for (int value = 0; value < 256; value++) {
            levels[channel][value] = static_cast<uint8_t>(GlowLevel(value, gain, mode));
        }
    }
    std::vector<uint8_t> pixels = picture.pixels;
    for (size_t i = 0; i < pixels.size(); i += 4) {
        for (size_t channel = 0; channel < 3; channel++) {
            pixels[i + channel] = levels[channel][pixels[i + channel]];
        }
    }
    return pixels;
}
