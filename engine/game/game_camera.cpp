#include "engine/game/game_camera.h"

#include <cmath>
#include <numbers>

#include "engine/game/run_shares.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/clone_places.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_host.h"

namespace {

void TakeAddedPosition(const SceneRecord& scene, int object, Vec3& position) {
    if (IsAddedObject(scene, object)) {
        position = StandingPosition(*scene.addedObjects[object]);
    }
}

Vec3 OffsetOf(const FreeOrbit& orbit) {
    constexpr float radiansOfUnit = 2 * std::numbers::pi_v<float> / 4096;
    const float yaw = orbit.yaw * radiansOfUnit, pitch = orbit.pitch * radiansOfUnit;
    return Vec3{std::sin(yaw) * std::cos(pitch), std::sin(pitch), std::cos(yaw) * std::cos(pitch)} *
           orbit.distance;
}

void SettleCamera(Session& session, SceneRecord& scene, OrbitAngles& orbit) {
    const CameraRules& rules = RunShare<CameraRules>(session);
    RepairOrbit(orbit);
    if (rules.cameraTrackMode != CameraTrackMode::Stored) {
        scene.target =
            SceneViewTarget(scene) + SessionShare<CameraFocus>(session).cameraFocusOffset;
        scene.camera = scene.target +
                       (rules.freeOrbit ? OffsetOf(*rules.freeOrbit) : ComputeOrbitOffset(orbit));
        ApplyCameraRules(rules, scene, scene.camera, scene.target);
    }
    Mat4 look;
    Mat4LookAlong(look, scene.camera, scene.target - scene.camera, rules.cameraRoll);
    Mat4Multiply(scene.viewMatrix, look, scene.baseMatrix);
}

} // namespace

void ApplyCameraRules(const CameraRules& rules, const SceneRecord& scene, Vec3& eye, Vec3& target) {
    const std::optional<CameraKey>& given = rules.placed ? rules.placed : rules.animated;
    if (given) {
        eye = given->eye;
        target = given->target;
    }
    TakeAddedPosition(scene, rules.eyeAddedIndex, eye);
    TakeAddedPosition(scene, rules.focusedAddedIndex, target);
    TakeAddedPosition(scene, rules.followIndex, target);
    const int64_t clone = -2 - int64_t{rules.followIndex};
    const bool followsClone = clone >= 0 && clone < std::ssize(scene.clones);
    if (followsClone) {
        target = PlaceOf(scene.clones[clone]).position;
    }
    target = rules.focusPoint.value_or(target);
    if (followsClone || rules.focusPoint || rules.cameraTrackMode == CameraTrackMode::Track) {
        eye = target + rules.cameraTrackPoint;
    }
}

void UpdateSceneCamera(Session& session, SceneRecord& scene) {
    SettleCamera(session, scene, session.scenes->mainScene->orbitAngles);
}

void UpdateScriptCameraView(Session& session) {
    SceneRecord& scene = *session.scenes->currentScene;
    SettleCamera(session, scene, scene.orbitAngles);
    SetViewMatrix(*session.host->device, scene.viewMatrix);
}

int ViewportWidth(const Session& session) {
    const GameHost& host = *session.host;
    return host.viewportWidth > 0 ? host.viewportWidth : host.device->screenWidth;
}

int ViewportHeight(const Session& session) {
    const GameHost& host = *session.host;
    return host.viewportHeight > 0 ? host.viewportHeight : host.device->screenHeight;
}
