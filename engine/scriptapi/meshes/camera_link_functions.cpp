// Pointing the camera at an added object.

#include "engine/game/game_camera.h"
#include "engine/game/secondary_scenes.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

namespace {

int32_t TargetAdded(ScriptCall& call) {
    if (FindAddedObject(call, 0) != nullptr) {
        CameraRules& rules = RunShare<CameraRules>(call);
        rules.followIndex = call.Int(0);
        rules.followSlot = CurrentSecondarySlot(*call.session);
        rules.focusPoint.reset();
    }
    return 0;
}

template <int axis>
int32_t LookAlongAxis(ScriptCall& call) {
    const Object3D* object = FindAddedObject(call, 0);
    if (object == nullptr) {
        return 0;
    }
    SceneRecord& scene = CurrentScene(call);
    scene.editTargetAdded = true;
    scene.selectedObjectIndex[0] = call.Int(0);

    Mat4 turn;
    Mat4RotateEulerDegreesVec(turn, StandingRotation(*object));
    CameraRules& rules = RunShare<CameraRules>(call);
    rules.placed.reset();
    rules.focusPoint.reset();
    rules.eyeAddedIndex = rules.followIndex = -1;
    rules.cameraTrackMode = CameraTrackMode::Track;
    rules.cameraTrackPoint = -Vec3{turn[4 * axis], turn[4 * axis + 1], turn[4 * axis + 2]};
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"targetAdded", TargetAdded},
    {"camerAddedX", LookAlongAxis<0>},
    {"camerAddedY", LookAlongAxis<1>},
    {"camerAddedZ", LookAlongAxis<2>},
};

} // namespace

void BindMeshesCameraLinkFunctions(Session& session) {
    BindHandlers(session, handlers);
}
