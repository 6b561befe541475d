#include "engine/edit/objects/scene_searches.h"

#include <algorithm>

#include "engine/scene/scene_record.h"
#include "engine/scene/vegetation_object.h"
#include "engine/shapes/primitives.h"

int FindNearestVegetal(const SceneRecord& scene, const Vec3& point) {
    const auto nearest = std::ranges::min_element(scene.vegetals, {}, [&](const Vegetal& plant) {
        return Vec3LengthSquared(plant.displayed->position - point);
    });
    return static_cast<int>(nearest - scene.vegetals.begin());
}

Vec3 GetLinkOffset(const SceneRecord& scene, int parent, int child) {
    Vec3 offset;
    for (const ObjectLink& link : scene.addedLinks) {
        if (link.parent == parent && link.child == child) {
            offset = link.offset;
        }
    }
    return offset;
}

std::unique_ptr<Object3D> BuildVegetalBoxObject(const VegetationObject& plant) {
    constexpr float growth = 1.05f;
    const Vec3 &from = plant.boxMin, &to = plant.boxMax;
    const Vec3 low = {std::min(from.x, 0.0f), std::min(from.y, 0.0f), std::min(from.z, 0.0f)};
    const Vec3 high = {std::max(to.x, 0.0f), std::max(to.y, 0.0f), std::max(to.z, 0.0f)};
    const Vec3 size = (high - low) * growth, centre = plant.position + (low + high) * (growth / 2);
    auto box = std::make_unique<Object3D>();
    CreateBoxMeshShared(*box, size.x, size.y, size.z);
    box->x = centre.x;
    box->y = centre.y;
    box->z = centre.z;
    return box;
}

float DistancePointSegment(const Vec3& point, const Vec3& a, const Vec3& b) {
    const float squared = Vec3LengthSquared(b - a);
    const float along = squared > 0 ? Vec3Dot(point - a, b - a) / squared : 1;
    return Vec3Length(point - (a + (b - a) * std::clamp(along, 0.0f, 1.0f)));
}
