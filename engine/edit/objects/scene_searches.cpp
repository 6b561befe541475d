#include "engine/edit/objects/scene_searches.h"

#include <algorithm>

#include "engine/scene/scene_record.h"
#include "engine/scene/vegetation_object.h"

int FindNearestVegetal(const SceneRecord& scene, const Vec3& point) {
    const auto nearest = std::ranges::min_element(scene.vegetals, {}, [&](const Vegetal& plant) {
        return Vec3LengthSquared(plant.displayed->position - point);
    });
    return static_cast<int>(nearest - scene.vegetals.begin());
}
