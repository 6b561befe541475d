#include "engine/scene/lightmap_textures.h"

#include "engine/mesh/lightmap_tiles.h"
#include "engine/render/render_device.h"
#include "engine/scene/room_lookups.h"
#include "platform/basics/convert.h"

namespace {

constexpr int lightmapPages = 8; // that tiles are spread over

Vec3 UnderwaterAmbient(const SceneLighting& scene) {
    const Vec4& light = scene.underwaterLightColor;
    return {scene.ambient.x * light.x, scene.ambient.y * light.y, scene.ambient.z * light.z};
}

std::array<uint8_t, 4> LightBytes(const Vec3& light) {
    const auto byte = [](float value) {
        return static_cast<uint8_t>(TruncateToRange(value * 255, 0, 255));
    };
    return {byte(light.x), byte(light.y), byte(light.z), 255};
}

Vec3 Color(const Vec4& color) {
    return {color.x, color.y, color.z};
}

void UploadSet(RenderDevice& device, const LightmapSet& set) {
    std::array<int, 8> tiles;
    for (int& tile : tiles) {
        tile = AllocLightmapTile(device, set.cells);
    }
    for (size_t i = 0; i < tiles.size(); i++) {
        UploadLightmapTile(device, tiles[i], set.tiles[i]);
    }
}

// The tile of the same patch without the light of this bit.
int LightmapWithout(int bit, const RangeTextures& range) {
    const int lights = range.hookValue;
    if (range.lightmap == 0 || lights == bit) {
        return 0;
    }
    if (lights < 0 || lights >= 8 || (lights & bit) == 0) {
        return range.lightmap;
    }
    return range.lightmap - tileOfLights[lights] + tileOfLights[lights - bit];
}

} // namespace

bool IsLitWorldObject(const SceneObjects& scene, int object) {
    return IsStillWorldObject(scene, object) && scene.worldStates[object].keyBuffers.empty();
}

void ResetDefaultLightmaps(SceneRecord& scene) {
    if (scene.device == nullptr) {
        return;
    }
    ClearLightmapTiles(scene); // which reserves the first one
    RenderDevice& device = *scene.device;
    for (int i = 1; i < defaultLightmapCount; i++) {
        AllocLightmapTileDefault(device);
    }
    const std::array<std::array<uint8_t, 4>, defaultLightmapCount> colors = {
        LightBytes(Color(scene.ambient)), LightBytes(UnderwaterAmbient(scene)),
        std::array<uint8_t, 4>{127, 127, 0, 255}, LightBytes(Color(scene.ambient2))};
    std::vector<uint8_t> pixels(size_t{4} * lightmapTileSize * lightmapTileSize);
    for (int tile = 0; tile < defaultLightmapCount; tile++) {
        for (size_t i = 0; i < pixels.size(); i++) {
            pixels[i] = colors[tile][i % 4];
        }
        UploadLightmapTile(device, tile, pixels);
    }
    scene.nextLightmapTile = defaultLightmapCount;
}

void ClearLightmapTiles(SceneRecord& scene) {
    if (scene.device == nullptr) {
        return;
    }
    SetRenderState(*scene.device, renderLightmapRotation, lightmapPages);
    SetLightmapTileSize(scene.lightmapSize);
    InitLightmapAtlas(*scene.device, Color(scene.ambient), UnderwaterAmbient(scene),
                      Color(scene.ambient2));
}

void UploadPendingLightmapTiles(SceneRecord& scene) {
    if (scene.device == nullptr) {
        return;
    }
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        WorldObjectState& state = scene.worldStates[i];
        if (!IsLitWorldObject(scene, i) || state.smoothing == 1) {
            continue;
        }
        for (const LightmapSet& set : std::exchange(state.pendingLightmaps, {})) {
            UploadSet(*scene.device, set);
        }
    }
}

void ReleaseEffectsAndLightmaps(SceneRecord& scene) {
    if (scene.device != nullptr) {
        FreeEffectSet(*scene.device, scene.effectSet);
        FreeLightmapTiles(*scene.device);
    }
}

int LightmapHookBit0(const RangeTextures& range) {
    return LightmapWithout(1, range);
}

int LightmapHookBit1(const RangeTextures& range) {
    return LightmapWithout(2, range);
}
