#pragma once

// The light of a scene: daylight, lamps and what baking them needs.
//
// Lamps are drawn as lights of the render device (engine/render's lights.h). Edits write a lamp's
// `fixed` and lightCount, and the device follows with UpdateScene. The slot behind the last light
// is free for passes that draw the daylight as a lamp, even when all others are taken.

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/geometry/bsp_solid.h"
#include "engine/geometry/footprint_grid.h"
#include "engine/math/vectors.h"
#include "engine/render/lights.h"
#include "platform/basics/copy_on_write.h"

constexpr int maximumSceneLights = deviceLightCount - 1; // the last slot is the passes' own

// What undo keeps of a lamp.
struct KeptLight {
    // As the project stores it. The device's own may move meanwhile, and those of scenes that are
    // drawn inside another are not on the device at all.
    DeviceLight fixed;
    float interiorPenumbra = 0.042f;
    int shadowMapClass = 0; // size of its shadow maps: 0 1,024 pixels, 1 512, 2 128
    bool operator==(const KeptLight&) const = default;
};

// Of a lamp, by its device number.
struct SceneLight : KeptLight {
    // The volumes in its shadow, while light is baked; null: nothing throws a shadow. Any number of
    // threads may ask it at a time.
    std::shared_ptr<const BspSolid> shadowVolumes;
};

struct StoredLightmap {
    int cells = 4;               // a side: 1, 2 or 4; a whole tile has 4
    std::vector<uint8_t> pixels; // RGB; its side is cells * tileSize / 4
    bool operator==(const StoredLightmap&) const = default;
};

struct ProjectLightmaps {
    int tileSize = 16; // texels a side of a whole tile
    std::vector<StoredLightmap> tiles;
    bool operator==(const ProjectLightmaps&) const = default;
};

// The settings that undo keeps.
struct KeptLighting {
    Vec4 ambient = {0.1f, 0.1f, 0.1f, 1};
    Vec4 ambient2 = {0.1f, 0.1f, 0.1f, 1};

    // Daylight. The direction is that of the rays, and +y is down.
    Vec3 lightColor = {1, 1, 0.9f};
    Vec3 lightDirection = {0.5904814f, 0.49206784f, -0.6396882f}; // of unit length
    Vec4 underwaterLightColor = {0.35f, 0.35f, 0.8f, 1}; // for objects with UNDERWATER in the name
    float dayLightScale = 1;

    // Baked light.
    int lightmapSize = 16;           // texels a side of a whole tile: 4, 8 or 16
    int lightmapSizeMode = 0;        // 0 by area, 1 whole tiles outside, others: whole tiles
    float lightFalloffDistance = 12; // lamps end here, and fade from 0.7 of it on
    float lightAttenuationScale = 1; // of all lamps
    bool shadowsInLightmaps = false; // else shadows cut the faces
    bool singleLightSlot = false;    // only the first light slot of objects
    bool precalcOptionB = false;     // stored with the project
    bool clipPlaneBuffers = true;    // objects with planes get a buffer cut along them
    int bumpMode = 0;                // not 0: relief maps, and precalculatedBump of world objects
    int vegetalOption = 1;           // not 0: plainBuffer of world objects
    int precisionMode = 0;           // 1: fine tolerances of geometry
    float precalcVertexValue = 1;    // of vertices of loaded precalculated copies
    int nextLightmapTile = 0;        // to be reserved; 8 after the default ones
    bool superRender = false;        // the world has its baked light
    uint64_t litFrom = 0;            // HashLightOrigin of when that was baked; 0: not known

    // Plants in baked light.
    int vegetalBspMode = -1;             // 1 no plants, -2 as displayed, others: as rays meet them
    int vegetalSunShadows = 0;           // not 0: thrown by the sun, else from straight above
    bool vegetalLightmapShadows = true;  // an option that changes nothing
    int vegetalShadowQuality = 1;        // 1 64 and 128 texels, 0 half of it, -1 a quarter
    int vegetalShadowTextureBase = 1700; // texture of the first plant's shadow
    bool vegetalOpenSpaceTest = false;   // whole boxes of plants cover the sky

    bool operator==(const KeptLighting&) const = default;
};

// The scene's share.
struct SceneLighting : KeptLighting {
    // ---- Kept, too

    int lightCount = 0; // mirrors the device's while this scene is drawn
    std::array<SceneLight, deviceLightCount> lights;
    CopyOnWrite<ProjectLightmaps> lightmaps; // the device's atlas follows: see lightmap_textures.h

    // ---- Calculated

    std::vector<DeviceLight> shownLights; // `fixed` of the lamps, as the device got them last
    std::shared_ptr<const BspSolid> daylightShadowVolumes;
    std::shared_ptr<const BoxTree> plantsWithShadow; // see IndexPlantShadows; null: all are asked
    int precalcStep = 0;                             // of the stepwise precalculation

    // The lights near the camera, nearest first: see ComputeVisibleLights.
    struct VisibleLight {
        int light = 0; // device number
        Vec3 centre;
        float reachSquared = 0; // 1.2 times the square of its range
    };
    std::vector<VisibleLight> visibleLights; // others only read or empty it
    FootprintGrid visibleLightGrid;          // over their reaches, if there are any
    float lightDrawThreshold = 4.9f;
};

// Stored light numbers outlive lights: check each one before reading the device's.
inline bool IsSceneLight(const SceneLighting& scene, int light) {
    return light >= 0 && light < scene.lightCount;
}
