#include "editor/viewport/scene_view.h"

#include <algorithm>
#include <cmath>

#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/drawing.h"
#include "engine/render/object_buffers.h"
#include "engine/scene/drawing/lamp_lists.h"
#include "engine/scene/drawing/object_draws.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_frame.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_settings.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr float smallestDistance = 0.5f;
constexpr float nearObject = 5; // in its radii
constexpr int wholeTurn = 4096;
constexpr int allLights = 7; // of draw ranges: those of the first three slots

// As baked light would have it: sharp between flat parts unless the object is smooth, and turned
// round if it is seen from outside.
std::unique_ptr<Object3D> MeshToShow(Object3D& object, bool isSmooth) {
    std::unique_ptr<Object3D> copy =
        object.status != roomStatus ? DuplicateObjectFlipped(object) : DuplicateObject3D(object);
    if (!isSmooth) {
        copy = SplitCoplanarRegions(*copy);
    }
    ComputeVertexNormals(*copy);
    for (ObjectVertex& vertex : copy->vertices) {
        SetVertexColour(vertex, {1, 1, 1, 1});
    }
    for (ObjectFace& face : copy->faces) {
        face.tag = allLights;
    }
    return copy;
}

void CreateUnbakedBuffers(SceneRecord& scene) {
    constexpr int flags =
        bufferPosition | bufferMap | bufferNormal | bufferVertexMaps | bufferStatic;
    std::vector<int> unbaked;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        WorldObjectState& state = scene.worldStates[i];
        if (IsStillWorldObject(scene, i) && !(scene.superRender && state.precalculated)) {
            state.buffer = std::make_shared<VertexBuffer>();
            VertexBufferSetDevice(*state.buffer, *scene.device);
            unbaked.push_back(i);
        }
    }
    ParallelFor(static_cast<int>(unbaked.size()), 1, [&](int i, int) {
        WorldObjectState& state = scene.worldStates[unbaked[i]];
        const std::unique_ptr<Object3D> mesh =
            MeshToShow(*scene.worldObjects[unbaked[i]], state.smoothing == 1);
        if (!FillVertexBufferFromObject(*state.buffer, *mesh, flags)) {
            VertexBufferRelease(*state.buffer);
        }
    });
}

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
    CreateUnbakedBuffers(scene);
    CreateObjectBuffers(scene);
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

void DrawSceneView(DrawingState& state, SceneRecord& scene, int width, int height, bool wireframe) {
    constexpr float farthest = 10000;
    RenderDevice& device = *scene.device;
    RepairOrbit(scene.orbitAngles);
    const Vec3 target = SceneViewTarget(scene);
    const Vec3 eye = target + ComputeOrbitOffset(scene.orbitAngles);

    ClearTarget(device, 0.13f, 0.14f, 0.17f, 1);
    device.farPlane = farthest;
    SetProjectionForSize(device, width, height);
    SetSceneCamera(scene, eye, target);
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
