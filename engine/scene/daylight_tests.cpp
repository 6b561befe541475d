#include "engine/scene/daylight_tests.h"

#include "engine/mesh/face_probe.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/vegetation_object.h"

namespace {

constexpr float plantDistance = 20; // plants farther away throw no shadow on a point
constexpr float sunDistance = 1000; // from where rays start
constexpr float shadowMapReach = 3; // half the side of a plant's shadow map
constexpr uint8_t leastCoverage = 129;

const VegetationObject* FindPlant(const SceneRecord& scene, int vegetal) {
    const bool exists = vegetal >= 0 && vegetal < static_cast<int>(scene.vegetals.size());
    return exists ? scene.vegetals[vegetal].displayed.get() : nullptr;
}

} // namespace

bool SegmentCrossesVegetalBox(const SceneRecord& scene, int vegetal, const Vec3& point) {
    const VegetationObject* const plant = FindPlant(scene, vegetal);
    if (plant == nullptr || !HasLeaves(*plant)) {
        return false;
    }
    const Vec3 min = plant->position + plant->leafBoxMin, max = plant->position + plant->leafBoxMax;
    return MeetsBox(MakeFaceProbe(point - scene.lightDirection * sunDistance, point),
                    {{min.x, min.y, min.z}, {max.x, max.y, max.z}});
}

bool IsPointInVegetalShadow(const SceneRecord& scene, int vegetal, const Vec3& point,
                            float halfSize) {
    if (!SegmentCrossesVegetalBox(scene, vegetal, point)) {
        return false;
    }
    const VegetationObject& plant = *FindPlant(scene, vegetal);
    const std::vector<uint8_t>& coverage = scene.vegetals[vegetal].shadowCoverage;
    const int size = scene.vegetals[vegetal].shadowSize;
    if (size <= 0 || coverage.size() < static_cast<size_t>(size) * size) {
        return false;
    }

    // Where the ray through the point meets the plane across it through the plant's middle.
    const Vec3 centre = plant.position + Vec3{0, (plant.leafBoxMin.y + plant.leafBoxMax.y) / 2, 0};
    const Vec3 sun = centre - scene.lightDirection * sunDistance;
    Vec3 normal = centre - sun;
    Vec3Normalize(normal);
    const float fromSun = Vec3Dot(normal, sun - centre);
    const float along = -fromSun / (Vec3Dot(normal, point - centre) - fromSun);
    if (!(along > 0 && along < 1)) {
        return false;
    }
    const Vec3 offset = sun + (point - sun) * along - centre;
    const auto cellAlong = [&](int side) {
        Vec3 axis;
        Vec3PerpendicularBasis(axis, normal, side);
        const float cell =
            (Vec3Dot(axis, offset) / (2 * halfSize) + 0.5f) * static_cast<float>(size);
        return cell > -1 && cell < static_cast<float>(size) ? static_cast<int>(cell) : -1;
    };
    const int column = cellAlong(0), row = cellAlong(1);
    return column >= 0 && row >= 0 && coverage[column + size * row] >= leastCoverage;
}

bool IsPointInOpenSpace(const SceneRecord& scene, const Vec3& point) {
    const BspSolid* const shadows = scene.daylightShadowVolumes.get();
    if (scene.worldObjects.empty() || shadows == nullptr || shadows->volumes.empty()) {
        return true;
    }
    if (!IsPointOutsideBspVolumes(*shadows, point)) {
        return false;
    }
    bool isShaded = false;
    const auto ask = [&](int i) {
        const VegetationObject* const plant = FindPlant(scene, i);
        if (!isShaded && plant != nullptr && Vec3Length(plant->position - point) < plantDistance) {
            isShaded = scene.vegetalOpenSpaceTest
                           ? SegmentCrossesVegetalBox(scene, i, point)
                           : IsPointInVegetalShadow(scene, i, point, shadowMapReach);
        }
    };
    if (scene.plantsWithShadow != nullptr && !scene.vegetalOpenSpaceTest) {
        ForEachFaceInBounds(*scene.plantsWithShadow, {point, point}, ask);
    } else {
        for (int i = 0; i < static_cast<int>(scene.vegetals.size()); i++) {
            ask(i);
        }
    }
    return !isShaded;
}

void IndexPlantShadows(SceneRecord& scene) {
    std::vector<PositionBox> reaches;
    for (const Vegetal& vegetal : scene.vegetals) {
        const bool hasMap = vegetal.displayed != nullptr && vegetal.shadowSize > 0;
        const Vec3 place = hasMap ? vegetal.displayed->position : Vec3();
        reaches.push_back(WidenedBox({place, place}, hasMap ? plantDistance : -1));
    }
    scene.plantsWithShadow = std::make_shared<BoxTree>(BuildBoxTree(reaches));
}
