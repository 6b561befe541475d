#include "engine/scene/lightmap_textures.h"

#include <algorithm>
#include <utility>

#include "engine/mesh/lightmap_tiles.h"
#include "engine/render/lightmap_places.h"
#include "engine/render/render_device.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/convert.h"

namespace {

constexpr int lightmapPages = 8; // that tiles are spread over
constexpr int wholeTileCells = 4;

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

// The scene's next tile, which the device gets, too. The first one is there from the start.
void AddTile(SceneRecord& scene, int cells, std::span<const uint8_t> rgba) {
    std::vector<StoredLightmap>& tiles = scene.lightmaps.Edit().tiles;
    const int tile = tiles.empty() ? 0 : AllocLightmapTile(*scene.device, cells);
    if (tile >= 0) {
        UploadLightmapTile(*scene.device, tile, rgba);
        tiles.push_back({cells, RgbOfLightmap(rgba)});
    }
}

// An atlas with nothing but its first tile.
void BeginAtlas(SceneRecord& scene, int tileSize) {
    SetRenderState(*scene.device, renderLightmapRotation, lightmapPages);
    SetLightmapTileSize(tileSize);
    InitLightmapAtlas(*scene.device, Color(scene.ambient), UnderwaterAmbient(scene),
                      Color(scene.ambient2));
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

std::vector<uint8_t> RgbOfLightmap(std::span<const uint8_t> rgba) {
    std::vector<uint8_t> rgb(rgba.size() / 4 * 3);
    for (size_t pixel = 0; pixel < rgba.size() / 4; pixel++) {
        std::copy_n(&rgba[4 * pixel], 3, &rgb[3 * pixel]);
    }
    return rgb;
}

int FittingLightmapSize(int size, std::span<const int> cells) {
    constexpr int smallest = 4; // a texel for each cell
    std::vector<int> all(defaultLightmapCount, wholeTileCells);
    all.insert(all.end(), cells.begin(), cells.end());
    while (size >= 2 * smallest &&
           !HaveRoomForTiles(BeginLightmapPlaces(size, solidLightmapCount, lightmapPages), all)) {
        size /= 2;
    }
    return size;
}

void ResetDefaultLightmaps(SceneRecord& scene) {
    scene.lightmaps = ProjectLightmaps{.tileSize = scene.lightmapSize, .tiles = {}};
    if (scene.device == nullptr) {
        return;
    }
    BeginAtlas(scene, scene.lightmapSize);
    const std::array<std::array<uint8_t, 4>, defaultLightmapCount> colors = {
        LightBytes(Color(scene.ambient)), LightBytes(UnderwaterAmbient(scene)),
        std::array<uint8_t, 4>{127, 127, 0, 255}, LightBytes(Color(scene.ambient2))};
    std::vector<uint8_t> pixels(size_t{4} * lightmapTileSize * lightmapTileSize);
    for (int tile = 0; tile < defaultLightmapCount; tile++) {
        for (size_t i = 0; i < pixels.size(); i++) {
            pixels[i] = colors[tile][i % 4];
        }
        AddTile(scene, wholeTileCells, pixels);
    }
    scene.nextLightmapTile = defaultLightmapCount;
}

void ShowLightmapTiles(SceneRecord& scene) {
    if (scene.device == nullptr) {
        return;
    }
    BeginAtlas(scene, scene.lightmaps->tileSize);
    const std::vector<StoredLightmap>& tiles = scene.lightmaps->tiles;
    for (size_t i = 0; i < tiles.size(); i++) {
        const int tile = i == 0 ? 0 : AllocLightmapTile(*scene.device, tiles[i].cells);
        UploadLightmapTileRGB(*scene.device, tile, tiles[i].pixels);
    }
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
            for (const std::vector<uint8_t>& rgba : set.tiles) {
                AddTile(scene, set.cells, rgba);
            }
        }
    }
}

int LightmapHookBit0(const RangeTextures& range) {
    return LightmapWithout(1, range);
}

int LightmapHookBit1(const RangeTextures& range) {
    return LightmapWithout(2, range);
}
