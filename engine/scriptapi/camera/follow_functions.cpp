// What the camera follows. Each frame settles its place by these rules.

#include "engine/game/game_camera.h"
#include "engine/game/secondary_scenes.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

namespace {

// The rules, without the place that a script has given the camera.
CameraRules& FollowingRules(const ScriptCall& call) {
    CameraRules& rules = RunShare<CameraRules>(call);
    rules.placed.reset();
    return rules;
}

int32_t LookFromAdded(ScriptCall& call) {
    if (FindAddedObject(call, 0) != nullptr) {
        CameraRules& rules = FollowingRules(call);
        rules.focusPoint.reset();
        rules.eyeAddedIndex = call.Int(0);
        rules.eyeSlot = CurrentSecondarySlot(*call.session);
    }
    return 0;
}

void SelectObject(const ScriptCall& call, bool added) {
    SceneRecord& scene = CurrentScene(call);
    scene.editTargetAdded = added;
    scene.selectedObjectIndex[0] = call.Int(0);
}

int32_t FocusWorldObject(ScriptCall& call) {
    if (FindWorldObject(call, 0) != nullptr) {
        FollowingRules(call);
        SelectObject(call, false);
    }
    return 0;
}

int32_t FocusAddedObject(ScriptCall& call) {
    if (FindAddedObject(call, 0) != nullptr) {
        CameraRules& rules = FollowingRules(call);
        rules.focusPoint.reset();
        rules.eyeAddedIndex = rules.followIndex = -1;
        rules.cameraTrackMode = CameraTrackMode::Free;
        SelectObject(call, true);
    }
    return 0;
}

// The clone may come later.
int32_t FocusClone(ScriptCall& call) {
    CameraRules& rules = FollowingRules(call);
    rules.focusPoint.reset();
    const bool canExist = call.Int(0) >= 0 && call.Int(0) < maximumClones;
    rules.followIndex = canExist ? -2 - call.Int(0) : -1;
    rules.followSlot = CurrentSecondarySlot(*call.session);
    return 0;
}

int32_t FocusPoint(ScriptCall& call) {
    CameraRules& rules = FollowingRules(call);
    rules.focusPoint = VectorFrom(call, 0);
    rules.followIndex = -1;
    return 0;
}

int32_t SetFollowOffset(ScriptCall& call) {
    RunShare<CameraRules>(call).cameraTrackPoint = VectorFrom(call, 0);
    return 0;
}

int32_t Track(ScriptCall& call) {
    CameraRules& rules = RunShare<CameraRules>(call);
    rules.cameraTrackMode = CameraTrackMode::Track;
    rules.cameraTrackPoint = VectorFrom(call, 0);
    return 0;
}

int32_t EndTracking(ScriptCall& call) {
    RunShare<CameraRules>(call).cameraTrackMode = CameraTrackMode::Free;
    return 0;
}

int32_t SetRoll(ScriptCall& call) {
    RunShare<CameraRules>(call).cameraRoll = call.Float(0);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"cameraAdded", LookFromAdded},   {"focus", FocusWorldObject},      {"Focus", FocusWorldObject},
    {"focusAdded", FocusAddedObject}, {"FocusAdded", FocusAddedObject}, {"focusClone", FocusClone},
    {"FocusClone", FocusClone},       {"focusXYZ", FocusPoint},         {"FocusXYZ", FocusPoint},
    {"followClone", SetFollowOffset}, {"FollowClone", SetFollowOffset}, {"cameraTrack", Track},
    {"CameraTrack", Track},           {"noCameraTrack", EndTracking},   {"setRoll", SetRoll},
};

} // namespace

void BindCameraFollowFunctions(Session& session) {
    BindHandlers(session, handlers);
}
