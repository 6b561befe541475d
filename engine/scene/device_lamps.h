#pragma once

// Scenes that are loaded for another one don't keep their lamps on the device.

#include <vector>

#include "engine/render/lights.h"

struct SceneLighting;

// The device has the lamps of the scene for as long as this lives, and then its former ones again.
class DeviceLampsScope {
public:
    DeviceLampsScope(RenderDevice& device, const SceneLighting& scene);
    ~DeviceLampsScope();
    DeviceLampsScope(const DeviceLampsScope&) = delete;
    DeviceLampsScope& operator=(const DeviceLampsScope&) = delete;

private:
    RenderDevice& device;
    std::vector<DeviceLight> lights;
    std::vector<int> activeLights;
    int lightCount;
};
