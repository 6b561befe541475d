#include "engine/scene/drawing/scene_view.h"

#include <algorithm>
#include <cmath>

#include "engine/render/builtin_textures.h"
#include "engine/render/drawing.h"
#include "engine/scene/drawing/lamp_lists.h"
#include "engine/scene/drawing/object_draws.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_frame.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/updating/scene_update.h"

namespace {

constexpr float smallestDistance = 0.5f;
constexpr float nearObject = 5; // in its radii
constexpr int wholeTurn = 4096;

const Object3D* CurrentObject(const SceneRecord& scene) {
    const int object = scene.selectedObjectIndex[0];
    if (!scene.editTargetAdded && !scene.worldObjects.empty()) {
        return scene.worldObjects[IsWorldObject(scene, object) ? object : 0].get();
    }
    return IsAddedObject(scene, object) ? scene.addedObjects[object].get() : nullptr;
}

void RepairOrbit(OrbitAngles& orbit) {
    constexpr float usualDistance = 15;
    orbit.distance =
        std::isfinite(orbit.distance) ? std::max(orbit.distance, smallestDistance) : usualDistance;
}

} // namespace

void PrepareSceneView(SceneRecord& scene) {
    if (scene.device == nullptr) {
        return;
    }
    EnsureBuiltInTextures(*scene.device);
    UpdateScene(scene);
}

void OrbitScene(SceneRecord& scene, int dx, int dy) {
    constexpr int unitsPerPixel = 4;
    OrbitAngles& orbit = scene.orbitAngles;
    orbit.yaw = (orbit.yaw + dx * unitsPerPixel) % wholeTurn;
    orbit.pitch = (orbit.pitch + dy * unitsPerPixel) % wholeTurn;
}

void TurnScene(SceneRecord& scene, double seconds) {
    constexpr double secondsOfTurn = 18;
    OrbitAngles& orbit = scene.orbitAngles;
    const auto way = static_cast<int>(std::lround(wholeTurn * seconds / secondsOfTurn));
    orbit.yaw = (orbit.yaw + way) % wholeTurn;
}

void ZoomScene(SceneRecord& scene, float notches) {
    constexpr float stepShare = 0.25f;
    constexpr float usualStep = 4;
    OrbitAngles& orbit = scene.orbitAngles;
    RepairOrbit(orbit);
    float step = usualStep;
    if (const Object3D* object = CurrentObject(scene); object != nullptr && object->radius > 0) {
        const bool isFar = orbit.distance >= nearObject * object->radius;
        step = object->radius * (isFar ? nearObject : 0.5f);
    }
    orbit.distance = std::max(orbit.distance - notches * stepShare * step, smallestDistance);
}

Vec3 SceneViewTarget(const SceneRecord& scene) {
    const Object3D* object = CurrentObject(scene);
    return object != nullptr ? Vec3{object->x, object->y, object->z} : Vec3{};
}

void PutCameraOnOrbit(SceneRecord& scene) {
    RepairOrbit(scene.orbitAngles);
    const Vec3 target = SceneViewTarget(scene);
    SetSceneCamera(scene, target + ComputeOrbitOffset(scene.orbitAngles), target);
}

void DrawSceneView(DrawingState& state, SceneRecord& scene, int width, int height, bool wireframe) {
    PutCameraOnOrbit(scene);
    DrawSceneFromCamera(state, scene, width, height, wireframe);
}

void DrawSceneFromCamera(DrawingState& state, SceneRecord& scene, int width, int height,
                         bool wireframe) {
    constexpr float farthest = 10000;
    RenderDevice& device = *scene.device;
    const Vec3 eye = scene.camera, target = scene.target;
    ClearTarget(device, 0.13f, 0.14f, 0.17f, 1);
    device.farPlane = farthest;
    SetProjectionForSize(device, width, height);
    SetViewMatrix(device, scene.viewMatrix);
    ResetWorldMatrix(device);
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        scene.worldStates[i].inView = IsStillWorldObject(scene, i);
    }
    SetRenderState(device, renderFill, wireframe ? fillWireframe : fillSolid);
    DrawScene(state, scene,
              {.eye = eye,
               .target = target,
               .width = static_cast<float>(width),
               .height = static_cast<float>(height)});
    DrawSceneLightList(state, scene, true);
    DrawFlaggedAddedObjects(state, scene);
    SetRenderState(device, renderFill, fillSolid);
}
