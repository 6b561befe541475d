#pragma once

// The device's lights. Scenes fill the slots; draws of lit buffers without an effect of their own
// choose the nearest ones.

#include "engine/math/vectors.h"

struct RenderDevice;

constexpr int deviceLightCount = 1024;

struct DeviceLight {
    Vec3 position; // of a directional light: its direction, of unit length
    Vec3 color;
    float attenuation = 0;
    float range = 0;
    bool directional = false;
    bool active = false;
    int shadowSetting = 1;
    bool operator==(const DeviceLight&) const = default;
};

// Slots that don't exist are ignored.
void SetLight(RenderDevice& device, int light, const Vec3& position, float r, float g, float b,
              float attenuation, float range);
void SetLightDirection(RenderDevice& device, int light, const Vec3& direction, float r, float g,
                       float b);
void EnableLight(RenderDevice& device, int light);
void DisableLight(RenderDevice& device, int light);
void SetAmbientColor(RenderDevice& device, float r, float g, float b);

// The nearest active light of the first 64, the lowest number among equals; -1: none. Directional
// ones count as if their direction were their place.
int NearestLight(const RenderDevice& device, const Vec3& point);
int NearestLightExcept(const RenderDevice& device, int light, const Vec3& point);

// The diffuse colour that a light, taken as a point light, gives to a surface. Black where the
// numbers mean nothing: no normal, no attenuation, or the light on the point itself.
void LightContributionAt(const RenderDevice& device, int light, const Vec3& point,
                         const Vec3& normal, float& r, float& g, float& b);
