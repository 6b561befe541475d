#include "engine/scene/prelit_textures.h"

#include <algorithm>
#include <cmath>

#include "engine/image/slot_pictures.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/convert.h"

namespace {

// The normal of a relief where neighbours differ by these heights, before and behind the point: the
// mean of those of the four quarters around it.
Vec3 ReliefNormal(float left, float right, float up, float down) {
    constexpr float flat = 0.8f;
    Vec3 sum;
    for (const float x : {left, right}) {
        for (const float y : {up, down}) {
            sum = sum + Vec3{x, y, flat} * (1 / std::sqrt(x * x + y * y + flat * flat));
        }
    }
    Vec3Normalize(sum);
    return sum;
}

// How much of the light each point of the relief gets, 0 to 1.
std::vector<float> ReliefLight(const ImageBuffer& heights, const Vec3& light) {
    std::array<float, 256> rises;
    for (int i = 0; i < 256; i++) {
        rises[i] = 50 * std::sqrt(static_cast<float>(i) / 255);
    }
    const int width = heights.width;
    const int height = heights.height;
    std::vector<float> lights;
    lights.reserve(heights.pixels.size());
    for (int y = 0; y < height; y++) {
        const uint8_t* row = &heights.pixels[size_t{1} * y * width];
        const uint8_t* above = &heights.pixels[size_t{1} * ((y + height - 1) % height) * width];
        const uint8_t* below = &heights.pixels[size_t{1} * ((y + 1) % height) * width];
        for (int x = 0; x < width; x++) {
            const float own = rises[row[x]];
            const Vec3 normal = ReliefNormal(own - rises[row[(x + width - 1) % width]],
                                             rises[row[(x + 1) % width]] - own,
                                             own - rises[above[x]], rises[below[x]] - own);
            const float facing = Vec3Dot({-normal.x, -normal.y, normal.z}, light);
            lights.push_back(std::clamp(1.1f * facing, 0.0f, 1.0f));
        }
    }
    return lights;
}

bool ShowsPrelitTextures(const SceneRecord& scene) {
    return scene.prelitTextures && !scene.vegetals.empty() && scene.textureActions.createTexture;
}

} // namespace

void BuildPrelitTexture(SceneRecord& scene, int slot, const ImageBuffer& heights) {
    if (!ShowsPrelitTextures(scene) || heights.pixels.empty()) {
        return;
    }
    const CopyOnWrite<ImageBuffer> shared = TexturePixels(scene, slot);
    const ImageBuffer& texture = *shared;
    if (texture.pixels.empty()) {
        return;
    }
    const Vec3& daylight = scene.lightDirection;
    Vec3 light = {-daylight.x, -daylight.z, 1 + daylight.y};
    Vec3Normalize(light);
    const std::vector<float> lights = ReliefLight(heights, light);
    const std::array<float, 3> ambient = {scene.ambient.x, scene.ambient.y, scene.ambient.z};

    std::vector<uint8_t> pixels = texture.pixels;
    uint8_t* pixel = pixels.data();
    for (int y = 0; y < texture.height; y++) {
        const int64_t row = int64_t{y} * (heights.height - 1) / texture.height;
        for (int x = 0; x < texture.width; x++) {
            const int64_t column = int64_t{x} * (heights.width - 1) / texture.width;
            const float gain = 2 * lights[row * heights.width + column];
            for (int i = 0; i < 3; i++) {
                const float lit = std::min(static_cast<float>(pixel[i]) / 255 * gain, 1.0f);
                pixel[i] = static_cast<uint8_t>(TruncateToRange(256 * lit * ambient[i], 0, 255));
            }
            pixel[3] = 255;
            pixel += 4;
        }
    }
    const int copy = slot + prelitTextureOffset;
    if (scene.textureActions.freeTexture) {
        scene.textureActions.freeTexture(copy);
    }
    scene.textureActions.createTexture(copy, texture.width, texture.height, pixels, false);
}

void BuildPrelitTextures(SceneRecord& scene) {
    for (int slot = 0; slot < textureSlotCount && ShowsPrelitTextures(scene); slot++) {
        BuildPrelitTexture(scene, slot, *BumpPixels(scene, slot));
    }
}
