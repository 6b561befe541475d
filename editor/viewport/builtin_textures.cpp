#include "editor/viewport/builtin_textures.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int discSize = 128;
constexpr int whiteSize = 32;

std::vector<uint8_t> MakeDisc() {
    constexpr float radius = discSize / 2;
    std::vector<uint8_t> pixels;
    for (int y = 0; y < discSize; y++) {
        for (int x = 0; x < discSize; x++) {
            const float away =
                std::hypot(static_cast<float>(x) - radius, static_cast<float>(y) - radius) / radius;
            const float shade = 1 - std::min(away, 1.0f);
            const auto colour = static_cast<uint8_t>(shade * 255);
            const auto alpha = static_cast<uint8_t>(shade * shade * 255);
            pixels.insert(pixels.end(), {colour, colour, colour, alpha});
        }
    }
    return pixels;
}

} // namespace

void EnsureBuiltInTextures(RenderDevice& device) {
    if (!TextureExists(device, whiteTexture)) {
        const std::vector<uint8_t> white(size_t{4} * whiteSize * whiteSize, 255);
        CreateTextureSquare(device, whiteTexture, whiteSize, white, whiteSize, 0);
    }
    if (!TextureExists(device, discTexture)) {
        CreateTextureSquare(device, discTexture, discSize, MakeDisc(), discSize, textureMipmaps);
    }
}

void ShareProgramTextures(const TextureManager& from, TextureManager& to) {
    if (&from == &to || from.slots.empty()) {
        return;
    }
    to.slots.resize(textureTableSize);
    std::copy(from.slots.begin() + firstProgramTexture, from.slots.begin() + endOfProgramTextures,
              to.slots.begin() + firstProgramTexture);
}
