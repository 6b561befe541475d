#include "engine/game/game_camera.h"

#include <cmath>
#include <numbers>
#include <span>

#include "engine/game/run_shares.h"
#include "engine/game/secondary_scenes.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/clone_places.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_host.h"

namespace {

// The place of an added object, or of clone n as -2 - n. No value: it doesn't exist.
std::optional<Vec3> FindPlace(const SceneRecord& scene, std::span<const Clone> clones, int number,
                              const Mat4& placement) {
    const int64_t clone = -2 - int64_t{number};
    if (IsAddedObject(scene, number)) {
        return Transformed(StandingPosition(*scene.addedObjects[number]), placement);
    }
    if (clone >= 0 && clone < std::ssize(clones)) {
        return Transformed(PlaceOf(clones[clone]).position, placement);
    }
    return std::nullopt;
}

std::optional<Vec3> FindFollowed(Session& session, int number, int slot) {
    if (slot < 0) {
        const SceneRecord& main = *session.scenes->mainScene;
        return FindPlace(main, main.clones, number, PlacementOf(main));
    }
    SecondaryScene* secondary = FindSecondaryScene(*session.scenes, slot);
    if (secondary == nullptr || secondary->scene == nullptr) {
        return std::nullopt;
    }
    return FindPlace(*secondary->scene, ClonesOfSecondaryScene(session, *secondary), number,
                     PlacementOf(secondary->savedView));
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
        scene.target = Transformed(SceneViewTarget(scene), PlacementOf(scene)) +
                       SessionShare<CameraFocus>(session).cameraFocusOffset;
        scene.camera = scene.target +
                       (rules.freeOrbit ? OffsetOf(*rules.freeOrbit) : ComputeOrbitOffset(orbit));
        ApplyCameraRules(session, rules, scene.camera, scene.target);
    }
    Mat4 look;
    Mat4LookAlong(look, scene.camera, scene.target - scene.camera, rules.cameraRoll);
    Mat4Multiply(scene.viewMatrix, look, scene.baseMatrix);
}

} // namespace

void ApplyCameraRules(Session& session, const CameraRules& rules, Vec3& eye, Vec3& target) {
    const std::optional<CameraKey>& given = rules.placed ? rules.placed : rules.animated;
    if (given) {
        eye = given->eye;
        target = given->target;
    }
    eye = FindFollowed(session, rules.eyeAddedIndex, rules.eyeSlot).value_or(eye);
    const std::optional<Vec3> followed = FindFollowed(session, rules.followIndex, rules.followSlot);
    const bool followsClone = followed && rules.followIndex < 0;
    target = rules.focusPoint.value_or(followed.value_or(target));
    if (followsClone || rules.focusPoint || rules.cameraTrackMode == CameraTrackMode::Track) {
        eye = target + rules.cameraTrackPoint;
    }
}

void StopFollowingScene(Session& session, int slot) {
    CameraRules& rules = RunShare<CameraRules>(session);
    if (rules.eyeSlot == slot) {
        rules.eyeAddedIndex = rules.eyeSlot = -1;
    }
    if (rules.followSlot == slot) {
        rules.followIndex = rules.followSlot = -1;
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
