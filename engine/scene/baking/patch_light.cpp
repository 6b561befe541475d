#include "engine/scene/baking/patch_light.h"

#include <algorithm>
#include <cmath>

#include "engine/mesh/near_copies.h"
#include "engine/render/render_device.h"
#include "engine/scene/baking/shadow_samples.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/convert.h"

namespace {

constexpr float fadeStart = 0.7f;  // of the lamps' reach
constexpr float lampDirection = 5; // weight of a lamp's direction against daylight's
constexpr float brightest = 1e6f;  // lamps without attenuation

// Texels lie on the patch's borders, too.
Vec3 PointOfTexel(const PatchBaking& patch, int column, int row) {
    const auto along = [&](int texel) {
        return patch.side > 1 ? static_cast<float>(texel) / static_cast<float>(patch.side - 1)
                              : 0.5f;
    };
    return patch.place.origin + patch.place.u * along(column) + patch.place.v * along(row);
}

Vec3 DirectionInPatch(const PatchPlace& place, const Vec3& direction) {
    return {Vec3Dot(direction, place.right), Vec3Dot(direction, place.up),
            Vec3Dot(direction, place.normal)};
}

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
        const Vec3 corner = patch.place.origin + (patch.place.point - shadows->origin);
        FindLitSamples(*shadows, {corner + (u + v) * 0.5f, u, v, 2 * side, 2 * side},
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
            add(patch.work.texels[row * side + column], PointOfTexel(patch, column, row), share);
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
    const Vec3 position = lamp.position - patch.place.point;
    if (Vec3Dot(position - patch.place.origin, patch.place.normal) < 0) {
        return; // behind the patch
    }
    const bool weighted = patch.scene.shadowsInLightmaps;
    ForEachTexel(patch, shadows, [&](PatchTexel& texel, const Vec3& point, float share) {
        Vec3 toLamp = position - point;
        const float distance = Vec3NormalizeReturnLength(toLamp);
        if (!(distance > 0) || share == 0) {
            return;
        }
        Vec3 direction = DirectionInPatch(patch.place, toLamp);
        const float facing = std::max(direction.z, 0.0f);
        texel.colors[slot] =
            lamp.color * (BrightnessAt(patch.scene, lamp, distance) * facing * share);
        Vec3Normalize(direction);
        texel.direction += direction * (weighted ? share * lampDirection / std::sqrt(distance) : 1);
    });
}

// Of several windows in a row the last one in the scene gives its color.
Vec3 DaylightThroughWindows(const PatchBaking& patch, const Vec3& point) {
    Vec3 color;
    for (const StainedObject& window : patch.stained) {
        color = SampleEmitTextureDaylight(patch.scene, window, point).value_or(color);
    }
    return color;
}

void AddDaylight(const PatchBaking& patch, int slot) {
    const SceneRecord& scene = patch.scene;
    const float facing = -Vec3Dot(scene.lightDirection, patch.place.normal);
    if (scene.shadowsInLightmaps && facing < 0) {
        return;
    }
    Vec3 direction; // none from behind, where daylight only takes from the other lights
    if (facing >= 0) {
        Vec3 toSun = -scene.lightDirection;
        Vec3Normalize(toSun);
        direction = DirectionInPatch(patch.place, toSun);
        direction.z = facing;
    }
    const Vec3 color = patch.light.daylight * facing;
    ForEachTexel(patch, scene.daylightShadowVolumes.get(),
                 [&](PatchTexel& texel, const Vec3& point, float share) {
                     texel.direction += direction * share;
                     texel.colors[slot] =
                         patch.stained.empty()
                             ? color * share
                             : DaylightThroughWindows(patch, patch.place.point + point);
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

} // namespace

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

PatchPlace PlacePatch(const Object3D& object, const RegionFrame& patch) {
    PatchPlace place = {.point = OriginFor(StandingPosition(object))};
    Mat4 placement = StandingPlacement(object);
    Mat4TranslateVec(placement, -place.point);
    place.origin = Transformed(patch.origin, placement);
    place.u = Transformed(patch.uEnd, placement) - place.origin;
    place.v = Transformed(patch.vEnd, placement) - place.origin;
    Mat4 rotation;
    place.normal = Transformed(patch.normal, Mat4RotationPart(placement, rotation));
    if (object.status != 0) {
        place.normal = -place.normal;
    }
    place.right = Transformed(patch.mapU, rotation);
    place.up = -Transformed(patch.mapV, rotation);
    return place;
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
