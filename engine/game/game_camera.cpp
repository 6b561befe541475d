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
#include "engine/session/game_run.h"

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
    RepairOrbit(orbit, NearestEye(session, scene));
    auto [eye, target, view] = GameCameraOf(scene);
    if (rules.cameraTrackMode != CameraTrackMode::Stored) {
        target = Transformed(SceneViewTarget(scene) + scene.cameraFocusOffset, PlacementOf(scene));
        eye = target + (rules.freeOrbit ? OffsetOf(*rules.freeOrbit) : ComputeOrbitOffset(orbit));
        ApplyCameraRules(session, rules, eye, target);
    }
    ShowGameCamera(scene, LookFrom(eye, target, rules.cameraRoll));
}

// A run share of each scene that is seen with a head.
struct CameraUnderHead {
    std::optional<CameraView> camera;
};

bool HasHead(const SceneRecord& scene) {
    return scene.baseMatrix != Mat4();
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

CameraView LookFrom(const Vec3& eye, const Vec3& target, float rollDegrees) {
    CameraView camera = {.eye = eye, .target = target};
    Mat4LookAlong(camera.view, eye, target - eye, rollDegrees);
    return camera;
}

CameraView GameCameraOf(SceneRecord& scene) {
    const CameraView seen = {scene.camera, scene.target, scene.viewMatrix};
    return HasHead(scene) ? SceneRunShare<CameraUnderHead>(scene).camera.value_or(seen) : seen;
}

void ShowGameCamera(SceneRecord& scene, const CameraView& camera) {
    ShowCameraWithoutHead(scene, camera);
    if (!HasHead(scene)) {
        return;
    }
    Mat4Multiply(scene.viewMatrix, camera.view, scene.baseMatrix);
    // Far from the origin, the inverse of the whole view wouldn't be exact.
    Mat4 fromHead, turn, fromCamera;
    Mat4Inverse(fromHead, scene.baseMatrix);
    Mat4Inverse(fromCamera, Mat4RotationPart(camera.view, turn));
    const Vec3 place = Transformed({0, 0, 0}, fromHead);
    Vec3 ahead = Transformed({0, 0, 1}, fromHead) - place;
    Vec3Normalize(ahead);
    const Vec3 way = Transformed(place, fromCamera);
    scene.camera = camera.eye + way;
    scene.target =
        scene.camera + Transformed(ahead, fromCamera) * Vec3Length(camera.target - camera.eye);
    if (scene.device != nullptr) {
        TellEyeOfView(*scene.device, scene.viewMatrix, camera.eye, way);
    }
}

void ShowCameraWithoutHead(SceneRecord& scene, const CameraView& camera) {
    scene.camera = camera.eye;
    scene.target = camera.target;
    scene.viewMatrix = camera.view;
    if (scene.device != nullptr) {
        TellEyeOfView(*scene.device, camera.view, camera.eye);
    }
    if (HasHead(scene)) {
        SceneRunShare<CameraUnderHead>(scene).camera = camera;
    }
}

void WearHead(Session& session, const Mat4& head) {
    SceneRecord& main = *session.scenes->mainScene;
    SceneRecord* current = session.scenes->currentScene;
    for (SceneRecord* scene : {&main, current}) {
        const CameraView camera = GameCameraOf(*scene);
        scene->baseMatrix = head;
        ShowGameCamera(*scene, camera);
    }
    // When they were last drawn, they took over the eye.
    for (SceneRecord* inside : FollowingScenes(main)) {
        if (inside != current) {
            inside->camera = main.camera;
            inside->target = main.target;
            inside->viewMatrix = main.viewMatrix;
        }
    }
}

void WearHeadOnScreen(Session& session) {
    const std::optional<Mat4>& head = SessionShare<HeadsetPictures>(session).headOfScreen;
    const Mat4 wanted = head && IsTargetScreen(*session.host->device) ? *head : Mat4();
    if (head && session.scenes->mainScene->baseMatrix != wanted) {
        WearHead(session, wanted);
    }
}

float NearestEye(const Session& session, const SceneRecord& scene) {
    return session.game->gameRunActive ? nearestEye : NearestEyeOfEditor(scene);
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
