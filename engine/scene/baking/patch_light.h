#pragma once

// The light on one flat patch of a world object, texel by texel.

#include <array>
#include <cstdint>
#include <vector>

#include "engine/modeller/mapping/region_mapping.h"
#include "engine/scene/baking/stained_light.h"

struct LightmapSet;
struct SceneRecord;

constexpr int lightSlotCount = 6;    // of an object's lightSlots
constexpr int switchedSlotCount = 3; // the first ones, which shadows can switch off

// What falls on an object.
struct LightOnObject {
    Vec3 ambient;
    Vec3 daylight;
    std::array<int, lightSlotCount> slots; // as Object3D::lightSlots
};
LightOnObject FindLightOnObject(const SceneRecord& scene, const Object3D& object);

// A patch in the world.
struct PatchPlace {
    Vec3 origin, u, v; // corner and sides
    Vec3 right, up;    // on the texture's picture, of unit length
    Vec3 normal;       // out of the lit side
    Vec3 point;        // in the world, from which the corner counts; not 0 0 0 far away
};
PatchPlace PlacePatch(const Object3D& object, const RegionFrame& patch);

struct PatchTexel {
    std::array<Vec3, lightSlotCount> colors;
    Vec3 direction = {0, 0, 1}; // that most light comes from: right, up and along the normal
};

// Memory that serves one patch after the other.
struct PatchWork {
    std::vector<uint8_t> lit; // samples, two a texel along each side
    std::vector<PatchTexel> texels;
};

struct PatchBaking {
    const SceneRecord& scene;
    const std::vector<StainedObject>& stained; // none unless lightmaps hold the shadows
    const LightOnObject& light;
    const PatchPlace& place;
    int side; // of the tiles, in texels
    PatchWork& work;
};

// Fills the set's tiles.
void BakePatch(const PatchBaking& patch, LightmapSet& set);
