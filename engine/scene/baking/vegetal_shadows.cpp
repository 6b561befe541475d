#include "engine/scene/baking/vegetal_shadows.h"

#include <algorithm>
#include <cmath>

#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/baking/receivers.h"
#include "engine/scene/baking/vegetal_coverage.h"
#include "engine/scene/daylight_tests.h"
#include "engine/scene/prelit_textures.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/vegetal_shadow_textures.h"
#include "engine/scene/vegetation_object.h"

namespace {

constexpr float smallPlant = 3; // trunks up to this length have maps of half the size
constexpr float sunDistance = 100;
constexpr float sunRange = 50;
constexpr float widthOfBox = 0.4f;  // of its diagonal on the ground
constexpr float sizeFromAbove = 3;  // half the side of shadows from above
constexpr float boundsScale = 1.5f; // of the plant's own size
constexpr int shadowFlags = bufferPosition | bufferColor | bufferMap | bufferSecondMap |
                            bufferVertexMaps | bufferSecondTexture | bufferStatic;

bool ThrowsShadow(const Vegetal& vegetal) {
    return vegetal.displayed != nullptr && HasLeaves(*vegetal.displayed);
}

// Texels a side; other qualities than these take the size of the plant before.
int SizeOfMap(int quality, const VegetationObject& plant, int sizeBefore) {
    const int half = plant.params.size <= smallPlant ? 2 : 1;
    switch (quality) {
        case 1:
            return 128 / half;
        case 0:
            return 64 / half;
        case -1:
            return 32 / half;
        default:
            return sizeBefore;
    }
}

void FillCoverageMaps(SceneRecord& scene) {
    int size = 64;
    for (Vegetal& vegetal : scene.vegetals) {
        if (ThrowsShadow(vegetal)) {
            size = SizeOfMap(scene.vegetalShadowQuality, *vegetal.displayed, size);
            vegetal.shadowSize = size;
        }
    }
    const int count = static_cast<int>(scene.vegetals.size());
    ParallelFor(count, 1, [&](int i, int) {
        Vegetal& vegetal = scene.vegetals[i];
        if (ThrowsShadow(vegetal)) {
            vegetal.shadowCoverage = RasteriseVegetalShadow(scene, i, vegetal.shadowSize);
        }
    });
    IndexPlantShadows(scene);
    ReloadVegetalShadowTextures(scene);
}

// What is seen through shows no shadow.
std::unique_ptr<Object3D> MakeOpaqueMesh(const Object3D& object) {
    const std::unique_ptr<Object3D> flipped = DuplicateObjectFlipped(object);
    for (ObjectFace& face : flipped->faces) {
        face.tag = face.ref != 0 ? 1 : 0;
    }
    const std::unique_ptr<Object3D> opaque = ExtractTaggedFaces(*flipped, 0);
    if (opaque == nullptr) {
        return nullptr;
    }
    CopyObjectHeader(*opaque, object);
    return MakeReceivingMesh(*opaque);
}

void ThrowShadow(SceneRecord& scene, int vegetal, const Object3D& mesh) {
    RenderDevice& device = *scene.device;
    const VegetationObject& plant = *scene.vegetals[vegetal].displayed;
    const bool fromSun = scene.vegetalSunShadows != 0;
    Vec3 centre = plant.position;
    float halfHeight = sizeFromAbove, halfWidth = sizeFromAbove;
    if (fromSun) {
        const Vec3 box = plant.boxMax - plant.boxMin;
        halfHeight = box.y / 2;
        halfWidth = widthOfBox * std::hypot(box.x, box.z);
    } else {
        centre.y += (plant.leafBoxMin.y + plant.leafBoxMax.y) / 2;
    }
    SetRenderState(device, renderCull, cullBack);
    SetRenderState(device, renderBlend, blendAlpha);
    SetCurrentTexture(device, VegetalShadowTexture(scene, vegetal));
    SetLight(device, device.lightCount, centre - scene.lightDirection * sunDistance, 1, 1, 1, 0,
             sunRange);
    ProjectBillboardOntoReceiver(device, device.lightCount, centre, halfHeight, halfWidth, mesh, 1,
                                 projectWithFaceMap | (fromSun ? projectStanding : 0));
}

} // namespace

void RenderVegetalShadowMaps(SceneRecord& scene) {
    if (scene.device == nullptr || scene.vegetals.empty()) {
        return;
    }
    ForgetRooms(scene);
    const PlainTolerances tolerances;
    for (const Vegetal& vegetal : scene.vegetals) {
        if (vegetal.displayed != nullptr && !vegetal.displayed->worldBoxValid) {
            ComputeVegetalBounds(*vegetal.displayed);
        }
    }
    BuildPrelitTextures(scene);
    FillCoverageMaps(scene);

    std::vector<Receiver> receivers;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const Object3D& object = *scene.worldObjects[i];
        if (object.status == exteriorStatus && object.name != "UNDERWATER") {
            receivers.push_back({i, nullptr});
        }
    }
    ParallelFor(static_cast<int>(receivers.size()), 1, [&](int i, int) {
        receivers[i].mesh = MakeOpaqueMesh(*scene.worldObjects[receivers[i].object]);
    });
    const auto throwShadows = [&](const Object3D& mesh) {
        for (int i = 0; i < static_cast<int>(scene.vegetals.size()); i++) {
            if (ThrowsShadow(scene.vegetals[i]) && VegetalShadowTexture(scene, i) >= 0) {
                ThrowShadow(scene, i, mesh);
            }
        }
    };
    const auto buffers = ProjectOntoReceivers(scene, receivers, shadowFlags, throwShadows);
    for (size_t i = 0; i < receivers.size(); i++) {
        scene.worldStates[receivers[i].object].vegetalShadowBuffer = buffers[i];
    }
}

void FreeVegetalShadowMaps(SceneRecord& scene) {
    scene.plantsWithShadow.reset();
    FreeVegetalShadowTextures(scene);
    for (Vegetal& vegetal : scene.vegetals) {
        vegetal.shadowCoverage.clear();
        vegetal.shadowSize = 0;
    }
    for (WorldObjectState& state : scene.worldStates) {
        state.vegetalShadowBuffer.reset();
    }
}

void ComputeVegetalBounds(VegetationObject& plant) {
    PositionBox box = {{1e7f, 1e7f, 1e7f}, {-1e7f, -1e7f, -1e7f}};
    const int last = std::min(plant.params.depth, maximumVegetationLevels - 1);
    for (int level = 0; level <= last; level++) {
        if (plant.levelMeshes[level] == nullptr) {
            continue;
        }
        for (const ObjectVertex& vertex : plant.levelMeshes[level]->vertices) {
            const Vec3 place = plant.position + Position(vertex) * boundsScale;
            box = WidenBox(box, {place, place});
        }
    }
    plant.worldBoxMin = box.min;
    plant.worldBoxMax = box.max;
    plant.worldBoxCentre = (box.min + box.max) * 0.5f;
    plant.worldBoxValid = true;
}
