#pragma once

// The colour that is seen along a ray.

#include "engine/scene/tracing/traced_scene.h"

// Red, green and blue from 0 to 255, and more where light is bright.
using TracedColour = std::array<int, 3>;

struct TracedRay {
    Vec3 from, to;
    Vec3 view; // of unit length: highlights are seen along it, also by reflected rays
    bool isReflected = false;
};

// With textures, relief, lamps, daylight, shadows, highlights and one reflection.
TracedColour TraceRay(const TracedScene& traced, const TracedRay& ray);
// The texture alone.
TracedColour TraceColorRay(const TracedScene& traced, const TracedRay& ray);
struct TracedMapping {
    Vec2 map;
    int texture = 255;
};
TracedMapping TraceMappingRay(const TracedScene& traced, const TracedRay& ray);
// Of unit length, with the relief of the height map; (0, 0, 1) where nothing is seen.
Vec3 TraceNormalRay(const TracedScene& traced, const TracedRay& ray);

// As games show it on their sky. Black without a picture.
TracedColour EnvironmentColorForDirection(const TracedScene& traced, const Vec3& direction);
