#include "engine/scene/device_lamps.h"

#include <algorithm>
#include <utility>

#include "engine/render/render_device.h"
#include "engine/scene/scene_lighting.h"

DeviceLampsScope::DeviceLampsScope(RenderDevice& itsDevice, const SceneLighting& scene)
    : device(itsDevice),
      lights(device.lights.begin(), device.lights.end()),
      activeLights(std::exchange(device.activeLights, {})),
      lightCount(std::exchange(device.lightCount, scene.lightCount)) {
    for (int i = 0; i < deviceLightCount; i++) {
        device.lights[i] = scene.lights[i].fixed;
        device.lights[i].active = false;
    }
}

DeviceLampsScope::~DeviceLampsScope() {
    std::ranges::copy(lights, device.lights.begin());
    device.activeLights = std::move(activeLights);
    device.lightCount = lightCount;
}
