#include "engine/render/lights.h"

#include <algorithm>

#include "engine/render/render_device.h"

namespace {

constexpr int nearestLightSlots = 64;

bool IsLight(int light) {
    return light >= 0 && light < deviceLightCount;
}

} // namespace

void SetLight(RenderDevice& device, int light, const Vec3& position, float r, float g, float b,
              float attenuation, float range) {
    if (IsLight(light)) {
        DeviceLight& slot = device.lights[light];
        slot.position = position;
        slot.color = {r, g, b};
        slot.attenuation = attenuation;
        slot.range = range;
        slot.directional = false;
    }
}

void SetLightDirection(RenderDevice& device, int light, const Vec3& direction, float r, float g,
                       float b) {
    if (IsLight(light)) {
        DeviceLight& slot = device.lights[light];
        slot.position = direction;
        Vec3Normalize(slot.position);
        slot.color = {r, g, b};
        slot.attenuation = 0;
        slot.directional = true;
    }
}

void EnableLight(RenderDevice& device, int light) {
    if (IsLight(light) && !device.lights[light].active) {
        device.lights[light].active = true;
        device.activeLights.insert(std::ranges::lower_bound(device.activeLights, light), light);
    }
}

void DisableLight(RenderDevice& device, int light) {
    if (IsLight(light) && device.lights[light].active) {
        device.lights[light].active = false;
        std::erase(device.activeLights, light);
    }
}

void SetAmbientColor(RenderDevice& device, float r, float g, float b) {
    device.ambientColor = {r, g, b};
}

int NearestLight(const RenderDevice& device, const Vec3& point) {
    return NearestLightExcept(device, -1, point);
}

int NearestLightExcept(const RenderDevice& device, int light, const Vec3& point) {
    int nearest = -1;
    float nearestDistance = 0;
    for (const int candidate : device.activeLights) {
        if (candidate >= nearestLightSlots) {
            break;
        }
        const float distance = Vec3LengthSquared(device.lights[candidate].position - point);
        if (candidate != light && (nearest < 0 || distance < nearestDistance)) {
            nearest = candidate;
            nearestDistance = distance;
        }
    }
    return nearest;
}

void LightContributionAt(const RenderDevice& device, int light, const Vec3& point,
                         const Vec3& normal, float& r, float& g, float& b) {
    r = g = b = 0;
    if (!IsLight(light)) {
        return;
    }
    const DeviceLight& slot = device.lights[light];
    const Vec3 toLight = slot.position - point;
    const float distance = Vec3Length(toLight);
    const float scale = distance * Vec3Length(normal) * distance * slot.attenuation;
    const float cosine = Vec3Dot(toLight, normal); // times both lengths
    if (distance <= slot.range && cosine >= 0 && scale != 0) {
        const float amount = cosine / scale;
        r = amount * slot.color.x;
        g = amount * slot.color.y;
        b = amount * slot.color.z;
    }
}
