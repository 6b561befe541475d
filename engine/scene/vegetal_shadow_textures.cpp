#include "engine/scene/vegetal_shadow_textures.h"

#include "engine/render/builtin_textures.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/convert.h"

namespace {

// Plants for whom there is no room in front of the panels' textures go on behind all others. They
// count down, as pictures that were put aside fill these numbers from the other end.
constexpr int endOfPrelitTextures = prelitTextureOffset + textureSlotCount;

} // namespace

int VegetalShadowTexture(const SceneLighting& scene, int vegetal) {
    const int texture = scene.vegetalShadowTextureBase + vegetal;
    if (texture < firstPanelTexture) {
        return texture;
    }
    const int further = textureTableSize - 1 - (texture - firstPanelTexture);
    return further >= endOfPrelitTextures ? further : -1;
}

void ShowVegetalShadow(const SceneRecord& scene, int vegetal) {
    const Vegetal& plant = scene.vegetals[vegetal];
    const int size = plant.shadowSize;
    const int texture = VegetalShadowTexture(scene, vegetal);
    if (texture < 0 || size <= 0 || plant.shadowCoverage.size() < size_t{1} * size * size ||
        !scene.textureActions.createTexture) {
        return;
    }
    const auto byte = [&](float ambient) {
        return scene.bumpMapping ? uint8_t{255}
                                 : static_cast<uint8_t>(TruncateToRange(ambient * 255, 0, 255));
    };
    const std::array<uint8_t, 3> color = {byte(scene.ambient.x), byte(scene.ambient.y),
                                          byte(scene.ambient.z)};
    std::vector<uint8_t> pixels;
    pixels.reserve(size_t{4} * size * size);
    for (int i = 0; i < size * size; i++) {
        pixels.insert(pixels.end(), color.begin(), color.end());
        pixels.push_back(plant.shadowCoverage[i]);
    }
    scene.textureActions.createTexture(texture, size, size, pixels, true);
}

void ReloadVegetalShadowTextures(const SceneRecord& scene) {
    for (int i = 0; i < static_cast<int>(scene.vegetals.size()); i++) {
        ShowVegetalShadow(scene, i);
    }
}

void FreeVegetalShadowTextures(const SceneRecord& scene) {
    for (int i = 0; i < static_cast<int>(scene.vegetals.size()); i++) {
        const int texture = VegetalShadowTexture(scene, i);
        if (texture >= 0 && scene.textureActions.freeTexture) {
            scene.textureActions.freeTexture(texture);
        }
    }
}
