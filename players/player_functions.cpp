// What scripts learn of the headset. In the editor the camera and the mouse stand in for it.

#include <algorithm>

#include "engine/render/render_device.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/widgets/script_toolkit.h"
#include "engine/session/game_host.h"
#include "platform/gpu/depth_copy.h"
#include "platform/gpu/texture_filter.h"
#include "players/gpu_benchmark.h"
#include "players/player.h"

namespace {

VrState& Vr(const ScriptCall& call) {
    return SessionShare<VrState>(call);
}

// ---- The scene and the eyes

template <float VrState::*scale>
int32_t SetScale(ScriptCall& call) {
    Vr(call).*scale = call.Float(0);
    return 0;
}

template <int VrState::*value>
int32_t GetValue(ScriptCall& call) {
    return Vr(call).*value;
}

// The eyes draw them later. Where a script draws whole frames, the mouse is over its picture.
int32_t DrawWindows(ScriptCall& call) {
    VrState& vr = Vr(call);
    vr.windowingEyePasses = 2;
    if (vr.drawsWholeFrames) {
        DrawScriptWindowing(*call.session);
    }
    return 0;
}

// ---- The GPU

int32_t GetGigaFlops(ScriptCall& call) {
    return MeasureGpu(DeviceOf(call));
}

GpuTarget* TargetOf(RenderDevice& device, int id) {
    if (id == screenTargetId) {
        return device.screen.get();
    }
    const int index = RenderTargetIndex(id);
    return index >= 0 ? device.renderTargets[index].target.get() : nullptr;
}

// Scripts count the rows from the bottom.
GpuCorners CornersFrom(const ScriptCall& call, int first, const GpuTarget& target) {
    const auto row = [&](int argument) {
        constexpr int farthest = 1 << 20;
        return target.color->height - std::clamp(call.Int(argument), -farthest, farthest);
    };
    return {call.Int(first), row(first + 1), call.Int(first + 2), row(first + 3)};
}

int32_t CopyTargetDepth(ScriptCall& call) {
    constexpr int target = 0, fromCorners = 1, source = 5, toCorners = 6;
    RenderDevice& device = DeviceOf(call);
    const GpuTarget* from = TargetOf(device, call.Int(source));
    GpuTarget* to = TargetOf(device, call.Int(target));
    if (from == nullptr || to == nullptr || from == to) {
        return 0;
    }
    Flush2DBatch(device);
    if (!CopyDepth(*device.gpu, *from, *to,
                   {CornersFrom(call, fromCorners, *from), CornersFrom(call, toCorners, *to)})) {
        ReportMessage(device, "The GPU can't copy this part of a depth buffer.");
    }
    return 0;
}

// Of the texture that was shown or changed last.
int32_t SetTextureFilter(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    Flush2DBatch(device);
    static_cast<void>(
        FilterLastTexture(*device.gpu, call.Int(0) != 0 ? GpuFilter::Linear : GpuFilter::Nearest));
    return 0;
}

// ---- Hands

int32_t ToggleHands(ScriptCall& call) {
    VrState& vr = Vr(call);
    vr.drawVRHands = call.Int(0) != 0;
    return vr.handControllersSeen;
}

int32_t GetHandMatrix(ScriptCall& call) {
    const Mat4* hand = ElementAt(call, 0, Vr(call).vrHandMatrices);
    call.SetMatrix(1, hand != nullptr ? *hand : Mat4());
    return 0;
}

int32_t GetHandOrientation(ScriptCall& call) {
    Mat4 turned;
    if (const Mat4* hand = ElementAt(call, 0, Vr(call).vrHandMatrices)) {
        Mat4RotationPart(*hand, turned);
    }
    call.SetMatrix(1, turned);
    return 0;
}

int32_t GetHandEulers(ScriptCall& call) {
    Vec3 angles;
    if (const Mat4* hand = ElementAt(call, 0, Vr(call).vrHandMatrices)) {
        Mat4 turned = *hand;
        const float scale = Vr(call).vrScaling; // that the hand is smaller by
        Mat4Scale(turned, scale, scale, scale);
        Mat4ToEulerDegrees(turned, angles.x, angles.y, angles.z);
    }
    call.SetVector(1, angles);
    return 0;
}

int32_t GetHandPosition(ScriptCall& call) {
    const auto* joints = ElementAt(call, 0, Vr(call).handJoint);
    const Vec3* joint = joints != nullptr ? ElementAt(call, 1, *joints) : nullptr;
    call.SetVector(2, joint != nullptr ? *joint : Vec3());
    return 0;
}

// Finger 0 is the trigger, 1 the pad, 2 the grip.
int32_t IsFingerDown(ScriptCall& call) {
    const HeadsetHand* hand = ElementAt(call, 0, Vr(call).hands);
    const int finger = call.Int(1);
    return hand != nullptr && (finger == 0   ? hand->trigger
                               : finger == 1 ? hand->pad
                                             : finger == 2 && hand->grip);
}

constexpr ScriptHandler handlers[] = {
    {"isVR", Answer<1>, Gate::Free},
    {"isGoogleVR", Answer<1>, Gate::Free},
    {"isBrackfenEditor", Answer<0>, Gate::Free},
    {"setVRScaling", SetScale<&VrState::vrScaling>},
    {"setVRHandsScaling", SetScale<&VrState::vrHandsScaling>},
    {"renderVRGetWidth", GetValue<&VrState::eyeBufferWidth>},
    {"renderVRGetHeight", GetValue<&VrState::eyeBufferHeight>},
    {"getVREye", GetValue<&VrState::eyeFrameCounter>},
    {"toggleDrawVRHands", ToggleHands},
    {"getVRHandMatrix", GetHandMatrix},
    {"getVRHandMatrixOrientation", GetHandOrientation},
    {"getVRHandEulers", GetHandEulers},
    {"getVRHandsPosition", GetHandPosition},
    {"getVRHandsInfos", IsFingerDown},
};

constexpr ScriptHandler deviceHandlers[] = {
    {"drawAndManageWindowing", DrawWindows}, {"getGFLOPS", GetGigaFlops},
    {"QuadZBUFFER", CopyTargetDepth},        {"quadZBUFFER", CopyTargetDepth},
    {"setTextureFilter", SetTextureFilter},
};

// What only serves whoever makes a game.
constexpr ScriptHandler nothingInPlayers[] = {
    {"setPublicInt", Answer<0>},       {"setPublicFloat", Answer<0>},
    {"setPublicVector", Answer<0>},    {"debug", Answer<0>},
    {"logMachineState", Answer<0>},    {"setClipBoard", Answer<0>},
    {"toggleClipBoardln", Answer<0>},  {"setStringClipBoard", Answer<0>},
    {"addStringClipBoard", Answer<0>}, {"addStringClipBoardln", Answer<0>},
    {"formsUploadShape", Answer<0>},   {"getTextureSelectedIndex", Answer<0>},
    {"generateFBX", Answer<0>},
};

} // namespace

void BindPlayerFunctions(Session& session) {
    BindHandlers(session, handlers);
    BindHandlers(session, deviceHandlers, Gate::Device);
    BindHandlers(session, nothingInPlayers, Gate::Free);
}
