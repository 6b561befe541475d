#pragma once

// Whether baked light still fits its scene.

#include <cstdint>

struct SceneRecord;

// Of all that the light is computed from: what throws and takes shadows in the world, the lamps and
// daylight, and plants unless vegetalSunShadows is set. SceneLighting's litFrom keeps what it was.
uint64_t HashLightOrigin(const SceneRecord& scene);
