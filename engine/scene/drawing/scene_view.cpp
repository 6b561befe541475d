#include "engine/scene/drawing/scene_view.h"

#include <algorithm>
#include <cmath>

#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/transforms.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/updating/scene_update.h"
#include "engine/scene/vegetation_object.h"

namespace {

constexpr float smallRadius = 0.25f;
constexpr float nearObject = 5; // in its radii
constexpr int wholeTurn = 4096;

const Object3D* CurrentObject(const SceneRecord& scene) {
    const int object = scene.selectedObjectIndex[0];
    if (!scene.editTargetAdded && !scene.worldObjects.empty()) {
        return scene.worldObjects[IsWorldObject(scene, object) ? object : 0].get();
    }
    return IsAddedObject(scene, object) ? scene.addedObjects[object].get() : nullptr;
}

// Of the current object, as "Fit Object" sees it: around its origin, unless that lies outside of a
// small one. 0: there is none.
float RadiusLookedAt(const SceneRecord& scene) {
    const Object3D* object = scene.vegetalEditMode ? nullptr : CurrentObject(scene);
    if (object != nullptr && scene.editTargetAdded && IsAddedObject(scene, object->impostorIndex)) {
        object = scene.addedObjects[object->impostorIndex].get();
    }
    if (object == nullptr) {
        return 0;
    }
    // An edit may just have changed it.
    const bool isMeasured = object->radius > 0;
    const ObjectBounds box =
        isMeasured ? ObjectBounds{object->boxMin, object->boxMax} : VertexBounds(*object);
    const Vec3 size = box.max - box.min, rounding = size * SMALL_EPSILON;
    const float ofBox = Vec3Length(size) / 2;
    const bool isBeside = ofBox > 0 && ofBox < smallRadius &&
                          !BoxesOverlap(box.min - rounding, box.max + rounding, {}, {});
    return isBeside ? ofBox : isMeasured ? object->radius : ObjectRadius(*object);
}

// Large from afar, small beside the object.
float ZoomStep(const SceneRecord& scene, float nearest) {
    constexpr float usualStep = 4;
    const float radius = RadiusLookedAt(scene), distance = scene.orbitAngles.distance;
    if (radius == 0) {
        return usualStep;
    }
    if (distance < nearObject * radius) {
        return radius / 2;
    }
    // Where the eye may come close to small objects, it gets there in some ten notches.
    const float leap = nearest < nearestEye ? std::min(distance / 4, smallRadius) : 0;
    return nearObject * std::max(radius, leap);
}

} // namespace

void PrepareSceneView(SceneRecord& scene) {
    if (scene.device == nullptr) {
        return;
    }
    EnsureBuiltInTextures(*scene.device);
    UpdateScene(scene);
}

float NearestEyeOfEditor(const SceneRecord& scene) {
    constexpr float nearest = 1e-4f; // depths are too coarse for less
    const float radius = RadiusLookedAt(scene);
    return radius > 0 ? std::clamp(2 * radius, nearest, nearestEye) : nearestEye;
}

float CloseUpScale(const SceneRecord& scene) {
    constexpr float usualFrom = 2; // this distance on
    const float nearest = NearestEyeOfEditor(scene);
    const float distance = std::max(nearest, scene.orbitAngles.distance);
    // Half as large as objects that have the usual length, so that nothing jumps where they grow.
    const float usualPart = std::max(2 * nearest / nearestEye - 1, 0.0f);
    return std::lerp(std::min(distance / usualFrom, 1.0f), 1.0f, usualPart);
}

void RepairOrbit(OrbitAngles& orbit, float nearest) {
    constexpr float usualDistance = 15;
    orbit.distance =
        std::isfinite(orbit.distance) ? std::max(orbit.distance, nearest) : usualDistance;
}

void OrbitScene(SceneRecord& scene, int dx, int dy) {
    constexpr int unitsPerPixel = 4;
    constexpr int halfTurn = wholeTurn / 2, pole = wholeTurn / 4;
    constexpr int steepest = pole - 4;   // short of where Mat4LookAlong chooses what is up
    constexpr int withoutYaw = pole - 2; // from here on it shows all yaws as half a turn
    if (dx == 0 && dy == 0) {
        return; // the angles stay as a script has set them
    }
    // Scripts and typed lines also put the eye at a pole or beyond: drags go on from what is seen.
    OrbitAngles& orbit = scene.orbitAngles;
    int yaw = orbit.yaw % wholeTurn;
    int pitch = static_cast<int>(std::remainder(orbit.pitch, wholeTurn));
    if (std::abs(pitch) > pole) {
        pitch = (pitch > 0 ? halfTurn : -halfTurn) - pitch;
        yaw += halfTurn;
    }
    if (std::abs(pitch) >= withoutYaw) {
        yaw = halfTurn;
    }
    orbit.yaw = (yaw + dx * unitsPerPixel) % wholeTurn;
    orbit.pitch = std::clamp(pitch + dy * unitsPerPixel, -steepest, steepest);
}

void GlideZoom(SceneRecord& scene, float& zoomSpeed, float notches, float frames, float nearest) {
    constexpr float speedOfNotch = 0.05f; // in steps for each frame
    constexpr float keptInFrame = 0.64f;  // of the speed
    constexpr float slowest = 1e-4f;      // by the distance
    OrbitAngles& orbit = scene.orbitAngles;
    RepairOrbit(orbit, nearest);
    if (zoomSpeed == 0) {
        frames = std::min(frames, 1.0f); // the pause before the first notch doesn't count
    }
    // The way is the same however the time is divided into frames.
    const float speed = zoomSpeed + notches * ZoomStep(scene, nearest) * speedOfNotch;
    const float kept = std::pow(keptInFrame, frames);
    orbit.distance += speed * (1 - kept) / (1 - keptInFrame);
    RepairOrbit(orbit, nearest);
    zoomSpeed = std::abs(speed * kept) > slowest * orbit.distance ? speed * kept : 0;
}

Vec3 SceneViewTarget(const SceneRecord& scene) {
    const int current = scene.selectedObjectIndex[0];
    if (scene.vegetalEditMode && current >= 0 && current < std::ssize(scene.vegetals)) {
        return scene.vegetals[current].displayed->position;
    }
    const Object3D* object = CurrentObject(scene);
    if (object == nullptr && current != AddedObjectCount(scene) && !scene.worldObjects.empty()) {
        object = scene.worldObjects[0].get();
    }
    return object != nullptr ? StandingPosition(*object) : Vec3{};
}

void PutCameraOnOrbit(SceneRecord& scene) {
    RepairOrbit(scene.orbitAngles);
    const Vec3 target = SceneViewTarget(scene) + scene.cameraFocusOffset;
    SetSceneCamera(scene, target + ComputeOrbitOffset(scene.orbitAngles), target);
}
