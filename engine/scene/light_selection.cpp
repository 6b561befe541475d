#include "engine/scene/light_selection.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/view_culling.h"

namespace {

constexpr float farthestLightSquared = 1e7f;

// What is stored may be older than the lights.
int ExistingLight(const SceneRecord& scene, int light) {
    return light == daylightNumber || IsSceneLight(scene, light) ? light : -1;
}

ObjectLights ExistingLights(const SceneRecord& scene, const ObjectLights& lights) {
    return {ExistingLight(scene, lights[0]), ExistingLight(scene, lights[1]),
            ExistingLight(scene, lights[2])};
}

// Puts the nearest visible lights that reach the point and aren't chosen yet into the free slots
// behind the first.
void FillWithVisibleLights(const SceneRecord& scene, const Vec3& point, ObjectLights& lights) {
    const auto isFree = [&](int slot) {
        return lights[slot] < 0 && lights[slot] != daylightNumber;
    };
    if ((!isFree(1) && !isFree(2)) || scene.visibleLights.empty()) {
        return;
    }
    struct Found {
        float distance = farthestLightSquared;
        int entry = -1; // of visibleLights: the earlier one wins a tie
        int light = -1;

        bool IsBefore(const Found& other) const {
            return distance < other.distance || (distance == other.distance && entry < other.entry);
        }
    };
    Found nearest, second;
    ForEachItemOver(scene.visibleLightGrid, point, [&](int entry) {
        const SceneLighting::VisibleLight& candidate = scene.visibleLights[entry];
        const Found found = {Vec3LengthSquared(candidate.centre - point), entry, candidate.light};
        if (found.distance < candidate.reachSquared && found.IsBefore(second) &&
            std::ranges::find(lights, found.light) == lights.end()) {
            second = found;
            if (second.IsBefore(nearest)) {
                std::swap(nearest, second);
            }
        }
    });
    for (const int slot : {1, 2}) {
        if (isFree(slot)) {
            lights[slot] = std::exchange(nearest, second).light;
        }
    }
}

} // namespace

void ComputeVisibleLights(SceneRecord& scene) {
    scene.visibleLights.clear();
    if (scene.device == nullptr) {
        return;
    }
    for (int i = 0; i < std::min(scene.lightCount, deviceLightCount); i++) {
        const DeviceLight& light = scene.device->lights[i];
        if (TestSphereOcclusion(scene, light.position, 1.1f * light.range)) {
            scene.visibleLights.push_back({i, light.position, 1.2f * light.range * light.range});
        }
    }
    std::ranges::stable_sort(scene.visibleLights, {},
                             [&](const SceneLighting::VisibleLight& light) {
                                 return Vec3LengthSquared(light.centre - scene.camera);
                             });
    std::vector<PositionBox> reaches;
    for (const SceneLighting::VisibleLight& light : scene.visibleLights) {
        const float reach = 1.001f * std::sqrt(light.reachSquared); // with room for rounding
        reaches.push_back(WidenedBox({light.centre, light.centre}, reach));
    }
    scene.visibleLightGrid = BuildFootprintGrid(reaches);
}

ObjectLights SelectObjectLights(const SceneRecord& scene, const Object3D* object,
                                const Vec3& point) {
    ObjectLights lights = {daylightNumber, -1, -1};
    if (object != nullptr) {
        lights = ExistingLights(scene, FirstLightSlots(*object));
    }
    FillWithVisibleLights(scene, point, lights);
    return lights;
}

ObjectLights SelectLightsInRoom(const SceneRecord& scene, const ObjectLights& ofRoom,
                                const Vec3& point) {
    ObjectLights lights = ExistingLights(scene, ofRoom);
    const auto distance = [&](int light) {
        return IsSceneLight(scene, light) && scene.device != nullptr
                   ? Vec3LengthSquared(scene.device->lights[light].position - point)
                   : std::numeric_limits<float>::max();
    };
    const auto order = [&](int a, int b) {
        if (distance(lights[b]) < distance(lights[a])) {
            std::swap(lights[a], lights[b]);
        }
    };
    if (lights[0] != daylightNumber) {
        order(0, 1);
        order(0, 2);
    }
    order(1, 2);
    FillWithVisibleLights(scene, point, lights);
    return lights;
}
