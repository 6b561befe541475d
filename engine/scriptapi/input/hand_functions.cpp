// Eyes and hands of a game that is played without a headset: the camera and the mouse stand in for
// them. Players bind their own handlers over these.

#include <cmath>
#include <numbers>

#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/session/game_host.h"
#include "platform/basics/convert.h"

namespace {

Vec3 ViewDirection(const SceneRecord& scene) {
    Vec3 direction = scene.target - scene.camera;
    Vec3Normalize(direction);
    return direction;
}

// The horizontal off-centre term of the projection, in thousandths, and 10 more.
int32_t GetEyeShift(ScriptCall& call) {
    return TruncateToInt(std::abs(DeviceOf(call).projectionMatrix[8]) * 1000 + 10);
}

int32_t GetHandEulers(ScriptCall& call) {
    const Vec3 direction = ViewDirection(CurrentScene(call));
    const float yaw = std::atan2(direction.z, direction.x) * 180 / std::numbers::pi_v<float>;
    call.SetVector(1, {0, yaw < 0 ? yaw + 360 : yaw, 0});
    return 0;
}

int32_t GetHandMatrix(ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    const Vec3 direction = ViewDirection(scene);
    // As a headset has it: x to the right, y down, z ahead.
    Mat4 toHand, hand;
    Mat4LookAlong(toHand, {}, direction, 0);
    Mat4Transpose(hand, toHand);
    const Vec3 place = scene.camera + direction;
    Mat4Translate(hand, place.x, place.y, place.z);
    call.SetMatrix(1, hand);
    return 0;
}

int32_t IsFingerDown(ScriptCall& call) {
    constexpr int fingerOfRightButton = 2;
    return HostOf(call).input.mouseButtons[call.Int(1) == fingerOfRightButton ? 1 : 0] != 0;
}

// The hand only reaches out when there is something to touch.
int32_t GetHandPosition(ScriptCall& call) {
    constexpr int fingerAtEye = 3;
    constexpr float reach = 2;
    const SceneRecord& scene = CurrentScene(call);
    const bool reachesOut = std::ranges::any_of(scene.addedObjects, [&](const auto& object) {
        return Vec3Length(StandingPosition(*object) - scene.camera) < reach;
    });
    call.SetVector(2, call.Int(1) == fingerAtEye ? scene.camera
                      : reachesOut               ? scene.camera + ViewDirection(scene)
                                                 : Vec3());
    return 0;
}

int32_t SetSingleEyeDraw(ScriptCall& call) {
    RunShare<DrawCallbacks>(call).singleEyeFunction = NamedFunction(call, 0);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"getVREye", Answer<0>, Gate::Free},
    {"getVRDecal", GetEyeShift, Gate::Device},
    {"getVRHandEulers", GetHandEulers},
    {"getVRHandMatrix", GetHandMatrix},
    {"getVRHandMatrixOrientation", GetHandMatrix},
    {"getVRHandsInfos", IsFingerDown},
    {"getVRHandsPosition", GetHandPosition},
    {"setVRSingleEyeDraw", SetSingleEyeDraw},
};

} // namespace

void BindInputHandFunctions(Session& session) {
    BindHandlers(session, handlers);
}
