#include "engine/scene/baking/lightmap_baking.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>

#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/baking/shadow_samples.h"
#include "engine/scene/baking/stained_light.h"
#include "engine/scene/lightmap_textures.h"
#include "platform/basics/convert.h"

namespace {

constexpr int exteriorStatus = 2;
constexpr uint8_t smoothWithoutLight = 1;
constexpr int firstUnsplitFlag = 10; // of the light slots; three of them
constexpr int lightSlotCount = 6;
constexpr int switchedSlotCount = 3; // that shadows can switch off
constexpr int tilesOfPatch = 8;
constexpr int patchGrain = 4; // patches that a thread takes at a time

// Patches of less than the first area get tiles of one cell a side, those of less than the second
// tiles of two.
constexpr float smallArea = 6.25f;
constexpr float middleArea = 36;

constexpr float fadeStart = 0.7f;  // of the lamps' reach
constexpr float lampDirection = 5; // weight of a lamp's direction against daylight's
constexpr float brightest = 1e6f;  // lamps without attenuation

// ---- Patches

int CellsOfPatch(const SceneLighting& scene, const Object3D& object, const RegionFrame& patch) {
    const bool byArea = scene.lightmapSizeMode == 0 ||
                        (scene.lightmapSizeMode == 1 && object.status != exteriorStatus);
    const float area =
        Vec3Length(patch.uEnd - patch.origin) * Vec3Length(patch.vEnd - patch.origin);
    return !byArea || area >= middleArea ? 4 : area >= smallArea ? 2 : 1;
}

// Texels a side.
int SideOfTile(const SceneLighting& scene, int cells) {
    return std::max(cells * scene.lightmapSize / 4, 1);
}

// Half a texel stays free at each border of a tile.
Vec2 PlaceInTile(Vec2 place, int side) {
    const float texel = 1 / static_cast<float>(side);
    return place * (1 - texel) + Vec2{texel / 2, texel / 2};
}

// ---- Light that falls on an object

struct LightOnObject {
    Vec3 ambient;
    Vec3 daylight;
    std::array<int, lightSlotCount> slots; // as Object3D::lightSlots
};

LightOnObject FindLightOnObject(const SceneRecord& scene, const Object3D& object) {
    LightOnObject light;
    const bool isUnderwater = object.name.find("UNDERWATER") != std::string::npos;
    const Vec4& underwater = scene.underwaterLightColor;
    light.daylight =
        isUnderwater ? Vec3{underwater.x, underwater.y, underwater.z} : scene.lightColor;

    const bool baked = scene.shadowsInLightmaps;
    const bool isOutside = baked ? object.status != 0 : object.status == exteriorStatus;
    const bool isInDark = isUnderwater && (isOutside || baked);
    if (!isInDark) {
        const Vec4& ambient = isOutside ? scene.ambient : scene.ambient2;
        light.ambient = {ambient.x, ambient.y, ambient.z};
    }
    const int used = scene.singleLightSlot ? 1 : lightSlotCount;
    light.slots.fill(-1);
    std::copy_n(object.lightSlots.begin(), used, light.slots.begin());
    return light;
}

// ---- One patch

// A patch in the world.
struct PatchPlace {
    Vec3 origin, u, v;           // corner and sides
    Vec3 uDirection, vDirection; // along the texture's own
    Vec3 normal;                 // out of the lit side
};

PatchPlace PlacePatch(const Object3D& object, const RegionFrame& patch) {
    const Mat4 placement = ObjectPlacement(object);
    PatchPlace place;
    place.origin = Transformed(patch.origin, placement);
    place.u = Transformed(patch.uEnd, placement) - place.origin;
    place.v = Transformed(patch.vEnd, placement) - place.origin;
    Mat4 rotation;
    place.normal = Transformed(patch.normal, Mat4RotationPart(placement, rotation));
    if (object.status != 0) {
        place.normal = -place.normal;
    }
    const Vec2 a = patch.mapDeltaC, b = patch.mapDeltaE;
    const bool isMirrored = a.x * b.y - b.x * a.y <= 0;
    place.uDirection = isMirrored ? -place.u : place.u;
    place.vDirection = place.v;
    Vec3Normalize(place.uDirection);
    Vec3Normalize(place.vDirection);
    return place;
}

struct PatchTexel {
    std::array<Vec3, lightSlotCount> colors;
    Vec3 direction = {0, 0, 1}; // that most light comes from: along u, v and the normal
};

// Memory that serves one patch after the other.
struct PatchWork {
    std::vector<uint8_t> lit; // samples, two a texel along each side
    std::vector<PatchTexel> texels;
};

struct PatchBaking {
    const SceneRecord& scene;
    const std::vector<StainedObject>& stained;
    const LightOnObject& light;
    const PatchPlace& place;
    int side; // texels
    PatchWork& work;

    Vec3 PointAt(int column, int row) const {
        const float last = static_cast<float>(side - 1);
        const auto along = [&](int texel) {
            return side > 1 ? static_cast<float>(texel) / last : 0.5f;
        };
        return place.origin + place.u * along(column) + place.v * along(row);
    }
    Vec3 InPatch(const Vec3& direction) const {
        return {Vec3Dot(direction, place.uDirection), Vec3Dot(direction, place.vDirection),
                Vec3Dot(direction, place.normal)};
    }
};

// Calls add(texel, point, share) for each texel, with the share of the light that no shadow takes.
template <typename Add>
void ForEachTexel(const PatchBaking& patch, const BspSolid* shadows, Add add) {
    const int side = patch.side;
    const bool hasShadows = patch.scene.shadowsInLightmaps && shadows != nullptr;
    const std::vector<uint8_t>& lit = patch.work.lit;
    if (hasShadows) {
        // In the middle of their cells: on the border they would lie in the shadow that the next
        // face throws.
        const float step = 0.5f / static_cast<float>(side);
        const Vec3 u = patch.place.u * step, v = patch.place.v * step;
        FindLitSamples(*shadows, {patch.place.origin + (u + v) * 0.5f, u, v, 2 * side, 2 * side},
                       patch.work.lit);
    }
    for (int row = 0; row < side; row++) {
        for (int column = 0; column < side; column++) {
            float share = 1;
            if (hasShadows) {
                const uint8_t* sample = &lit[size_t{4} * row * side + 2 * column];
                share = 0.25f * static_cast<float>(sample[0] + sample[1] + sample[2 * side] +
                                                   sample[2 * side + 1]);
            }
            add(patch.work.texels[row * side + column], patch.PointAt(column, row), share);
        }
    }
}

// How bright a lamp is at this distance, on a surface that faces it.
float BrightnessAt(const SceneLighting& scene, const DeviceLight& lamp, float distance) {
    const float reach = scene.lightFalloffDistance;
    if (distance > lamp.range || distance >= reach) {
        return 0;
    }
    const float loss = lamp.attenuation * scene.lightAttenuationScale * distance;
    const float brightness = loss > 1 / brightest ? 1 / loss : brightest;
    const float fading = (distance / reach - fadeStart) / (1 - fadeStart);
    return fading > 0 ? brightness * (1 - std::sqrt(fading)) : brightness;
}

void AddLamp(const PatchBaking& patch, int slot, const DeviceLight& lamp, const BspSolid* shadows) {
    if (Vec3Dot(lamp.position - patch.place.origin, patch.place.normal) < 0) {
        return; // behind the patch
    }
    const bool weighted = patch.scene.shadowsInLightmaps;
    ForEachTexel(patch, shadows, [&](PatchTexel& texel, const Vec3& point, float share) {
        Vec3 toLamp = lamp.position - point;
        const float distance = Vec3NormalizeReturnLength(toLamp);
        if (!(distance > 0) || share == 0) {
            return;
        }
        Vec3 direction = patch.InPatch(toLamp);
        const float facing = std::max(direction.z, 0.0f);
        texel.colors[slot] =
            lamp.color * (BrightnessAt(patch.scene, lamp, distance) * facing * share);
        Vec3Normalize(direction);
        texel.direction += direction * (weighted ? share * lampDirection / std::sqrt(distance) : 1);
    });
}

void AddDaylight(const PatchBaking& patch, int slot) {
    const SceneRecord& scene = patch.scene;
    const bool baked = scene.shadowsInLightmaps;
    const float facing = -Vec3Dot(scene.lightDirection, patch.place.normal);
    if (baked && facing < 0) {
        return;
    }
    Vec3 toSun = -scene.lightDirection;
    Vec3Normalize(toSun);
    Vec3 direction = patch.InPatch(toSun);
    direction.z = facing;
    const Vec3 color = patch.light.daylight * facing;
    ForEachTexel(patch, scene.daylightShadowVolumes.get(),
                 [&](PatchTexel& texel, const Vec3& point, float share) {
                     texel.direction += direction * share;
                     texel.colors[slot] = color * share;
                     if (!baked || patch.stained.empty()) {
                         return;
                     }
                     texel.colors[slot] = {};
                     for (const StainedObject& object : patch.stained) {
                         const auto stained = SampleEmitTextureDaylight(scene, object, point);
                         texel.colors[slot] = stained.value_or(texel.colors[slot]);
                     }
                 });
}

// ---- Tiles

uint8_t ColorByte(float value) {
    return static_cast<uint8_t>(TruncateToRange(value * 255, 0, 255));
}

void WriteTexel(const PatchTexel& texel, const Vec3& ambient, LightmapSet& set, size_t place) {
    const auto write = [&](int tile, const std::array<uint8_t, 4>& pixel) {
        std::ranges::copy(pixel, set.tiles[tile].begin() + 4 * place);
    };
    Vec3 common = ambient;
    for (int slot = switchedSlotCount; slot < lightSlotCount; slot++) {
        common += texel.colors[slot];
    }
    for (int lights = 1; lights < 8; lights++) {
        Vec3 sum = common;
        for (int slot = 0; slot < switchedSlotCount; slot++) {
            if (lights & (1 << slot)) {
                sum += texel.colors[slot];
            }
        }
        write(tileOfLights[lights], {ColorByte(sum.x), ColorByte(sum.y), ColorByte(sum.z), 255});
    }
    Vec3 direction = texel.direction;
    Vec3Normalize(direction);
    const auto byte = [](float value) {
        return static_cast<uint8_t>(TruncateToRange(128 + 127 * value, 0, 255));
    };
    write(lightDirectionTile, {byte(-direction.x), byte(-direction.y), byte(direction.z), 128});
}

void BakePatch(const PatchBaking& patch, LightmapSet& set) {
    const size_t texelCount = size_t{1} * patch.side * patch.side;
    patch.work.texels.assign(texelCount, {});
    const SceneRecord& scene = patch.scene;
    for (int slot = 0; slot < lightSlotCount; slot++) {
        const int light = patch.light.slots[slot];
        if (light == daylightNumber) {
            AddDaylight(patch, slot);
        } else if (scene.device != nullptr && IsSceneLight(scene, light)) {
            AddLamp(patch, slot, scene.device->lights[light],
                    scene.lights[light].shadowVolumes.get());
        }
    }
    for (std::vector<uint8_t>& tile : set.tiles) {
        tile.resize(4 * texelCount);
    }
    for (size_t i = 0; i < texelCount; i++) {
        WriteTexel(patch.work.texels[i], patch.light.ambient, set, i);
    }
}

} // namespace

LitObject DivideIntoPatches(const SceneRecord& scene, int object) {
    LitObject lit;
    lit.object = object;
    lit.mesh = DuplicateObject3D(*scene.worldObjects[object]);
    Object3D& mesh = *lit.mesh;
    std::fill_n(mesh.lightSlots.begin() + firstUnsplitFlag, switchedSlotCount, 0);
    if (mesh.faces.empty() || scene.worldStates[object].smoothing == smoothWithoutLight) {
        return lit;
    }
    RegionFrames regions = BuildPlanarRegionFrames(mesh);
    for (size_t patch = 1; patch < regions.frames.size(); patch++) {
        lit.lightmaps.push_back({.cells = CellsOfPatch(scene, mesh, regions.frames[patch])});
    }
    for (const ObjectFace& face : mesh.faces) {
        const int side = SideOfTile(scene, lit.lightmaps[face.tag - 1].cells);
        for (int corner = 0; corner < 3; corner++) {
            const int vertex = Corner(face, corner);
            SetSecondMap(mesh.vertices[vertex], PlaceInTile(regions.coordinates[vertex], side));
        }
    }
    lit.patches = std::move(regions.frames);
    return lit;
}

void ReserveLightmapTiles(LitObject& lit, int& nextTile) {
    if (lit.lightmaps.empty()) {
        return;
    }
    lit.firstTile = nextTile;
    nextTile += tilesOfPatch * static_cast<int>(lit.lightmaps.size());
    for (ObjectFace& face : lit.mesh->faces) {
        face.index = lit.firstTile + tilesOfPatch * (face.tag - 1);
        face.index2 = face.index + lightDirectionTile;
    }
}

bool BakeLightmaps(const SceneRecord& scene, std::span<LitObject> objects, const JobPart& part) {
    // All patches in a row, so that large objects are shared out, too.
    struct PatchNumber {
        int object;
        int patch; // from 1
    };
    std::vector<PatchNumber> patches;
    std::vector<LightOnObject> lights;
    for (size_t i = 0; i < objects.size(); i++) {
        lights.push_back(FindLightOnObject(scene, *objects[i].mesh));
        for (size_t patch = 1; patch < objects[i].patches.size(); patch++) {
            patches.push_back({static_cast<int>(i), static_cast<int>(patch)});
        }
    }
    const std::vector<StainedObject> stained =
        scene.shadowsInLightmaps ? FindStainedObjects(scene) : std::vector<StainedObject>();
    const auto bake = [&](int begin, int end) {
        PatchWork work;
        for (int i = begin; i < end; i++) {
            const auto [object, number] = patches[i];
            LitObject& lit = objects[object];
            LightmapSet& set = lit.lightmaps[number - 1];
            const PatchPlace place = PlacePatch(*lit.mesh, lit.patches[number]);
            BakePatch({scene, stained, lights[object], place, SideOfTile(scene, set.cells), work},
                      set);
        }
    };
    return RunJobPart(part, static_cast<int>(patches.size()), patchGrain, bake);
}

void KeepLitObject(SceneRecord& scene, LitObject& lit) {
    Object3D& object = *scene.worldObjects[lit.object];
    WorldObjectState& state = scene.worldStates[lit.object];
    object.vertices = std::move(lit.mesh->vertices);
    object.faces = std::move(lit.mesh->faces);
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
    }
    object.lightSlots = lit.mesh->lightSlots;
    object.sortWindow = -1;
    object.hasNeighbours = false;
    object.rayCache.reset();
    object.changed = true;
    state.firstLightmapTile = lit.firstTile;
    state.lightmapPatchCount = static_cast<int>(lit.lightmaps.size());
    state.pendingLightmaps = std::move(lit.lightmaps);
}

void PrecalcWorldLighting(SceneRecord& scene, int object) {
    if (scene.device == nullptr || !IsWorldObject(scene, object)) {
        return;
    }
    scene.nextLightmapTile = static_cast<int>(scene.device->lightmapAtlas.tiles.size());
    LitObject lit = DivideIntoPatches(scene, object);
    ReserveLightmapTiles(lit, scene.nextLightmapTile);
    (void)BakeLightmaps(scene, {&lit, 1});
    KeepLitObject(scene, lit);
    UploadPendingLightmapTiles(scene);
}
