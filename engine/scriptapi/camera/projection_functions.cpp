// The field of view, and how far things are seen.

#include "engine/game/game_camera.h"
#include "engine/game/game_device.h"
#include "engine/game/scene_render.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scriptapi/camera/view_matrices.h"
#include "engine/session/game_host.h"

namespace {

// The device's own settings, which it gets back after the game.
struct ProjectionBeforeRun {
    float projectionDistance = 0, nearPlane = 0, farPlane = 0;
    float zfarWaterDivisor = 1;
};

// ---- The field of view. It holds from the next projection on.

void SetDistanceToScreen(const ScriptCall& call, float distance, ViewSide side) {
    DeviceOf(call).projectionDistance = distance;
    RunShare<DistanceRule>(call).side = side;
}

void SetFieldOfView(const ScriptCall& call, int height, ViewSide side) {
    const float distance =
        static_cast<float>(height) / 2 / std::tan(call.Float(0) / 2 * degreesToRadians);
    if (distance > 0 && std::isfinite(distance)) {
        SetDistanceToScreen(call, distance, side);
    }
}

int32_t SetFov(ScriptCall& call) {
    SetFieldOfView(call, ViewportHeight(*call.session), ViewSide::Height);
    return 0;
}

int32_t SetFovOfTarget(ScriptCall& call) {
    const RenderDevice& device = DeviceOf(call);
    if (IsTargetScreen(device)) {
        return SetFov(call);
    }
    SetFieldOfView(call, CurrentTargetHeight(device), ViewSide::None);
    return 0;
}

int32_t SetDistance(ScriptCall& call) {
    SetDistanceToScreen(call, call.Float(0), ViewSide::None);
    return 0;
}

float GetDistance(ScriptCall& call) {
    return DeviceOf(call).projectionDistance;
}

// As it is for a window of 1,920 pixels.
int32_t SetScaledDistance(ScriptCall& call) {
    constexpr float usualDistance = 768, usualWidth = 1920;
    const float distance = call.Float(0) >= 0 ? call.Float(0) : usualDistance;
    SetDistanceToScreen(call,
                        distance * static_cast<float>(DeviceOf(call).screenWidth) / usualWidth,
                        ViewSide::Width);
    return 0;
}

int32_t SetClipPlanes(ScriptCall& call) {
    DeviceOf(call).nearPlane = call.Float(0);
    DeviceOf(call).farPlane = call.Float(1);
    return 0;
}

template <float RenderDevice::*plane>
float GetPlane(ScriptCall& call) {
    return DeviceOf(call).*plane;
}

// ---- Projections

void Project(const ScriptCall& call, int width, int height) {
    if (width > 0 && height > 0) {
        SetProjectionForSize(DeviceOf(call), width, height);
        ApplyCameraSettings(call);
    }
}

int32_t SetProjectionSize(ScriptCall& call) {
    RunShare<ProjectionSize>(call) = {call.Int(0), call.Int(1)};
    Project(call, call.Int(0), call.Int(1));
    return 0;
}

int32_t RenewProjection(ScriptCall& call) {
    const auto [width, height] = RunShare<ProjectionSize>(call);
    const bool isSet = width > 0 && height > 0;
    Project(call, isSet ? width : ViewportWidth(*call.session),
            isSet ? height : ViewportHeight(*call.session));
    return 0;
}

int32_t SetFlatProjection(ScriptCall& call) {
    if (call.Float(0) != 0 && call.Float(1) != 0) {
        SetOrthoProjection(DeviceOf(call), call.Float(0), call.Float(1));
    }
    return 0;
}

// ---- Distances up to which things are drawn

int32_t SetFarDistance(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    scene.zfar = scene.zfarShadows = scene.zfarParticles = call.Float(0);
    scene.zfarLOD = -1;
    RunShare<RenderSettings>(call).glowFarDistance = call.Float(0);
    return 0;
}

int32_t SetDetailDistance(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    scene.zfarLOD = call.Float(0) >= 0 ? call.Float(0) * scene.zfar : -1;
    return 0;
}

int32_t SetShadowDistance(ScriptCall& call) {
    CurrentScene(call).zfarShadows = call.Float(0);
    return 0;
}

int32_t SetGlowDistance(ScriptCall& call) {
    RunShare<RenderSettings>(call).glowFarDistance = call.Float(0);
    return 0;
}

// Reflections reach so many times less far.
int32_t SetWaterDivisor(ScriptCall& call) {
    if (call.Float(0) > 0) {
        call.session->drawing->zfarWaterDivisor = call.Float(0);
    }
    return 0;
}

int32_t UpdateVisibility(ScriptCall& call) {
    UpdateObjectVisibility(CurrentScene(call));
    return 0;
}

// ----

void KeepProjection(Session& session) {
    const RenderDevice& device = *session.host->device;
    RunShare<ProjectionBeforeRun>(session) = {device.projectionDistance, device.nearPlane,
                                              device.farPlane, session.drawing->zfarWaterDivisor};
}

void RestoreProjection(Session& session) {
    const ProjectionBeforeRun& before = RunShare<ProjectionBeforeRun>(session);
    RenderDevice& device = *session.host->device;
    device.projectionDistance = before.projectionDistance;
    device.nearPlane = before.nearPlane;
    device.farPlane = before.farPlane;
    session.drawing->zfarWaterDivisor = before.zfarWaterDivisor;
}

constexpr ScriptHandler deviceHandlers[] = {
    {"setFov", SetFov},
    {"setFovBase", SetFovOfTarget},
    {"setDistanceToScreen", SetDistance},
    {"getDistanceToScreen", GetDistance},
    {"setDistancePerspective", SetScaledDistance},
    {"setNearFar", SetClipPlanes},
    {"near", GetPlane<&RenderDevice::nearPlane>},
    {"far", GetPlane<&RenderDevice::farPlane>},
    {"setProjectionXY", SetProjectionSize},
    {"setProjection", RenewProjection},
    {"setOrthoProjection", SetFlatProjection},
    {"SetFrame", UpdateVisibility},
};

constexpr ScriptHandler handlers[] = {
    // These two once chose how meshes are divided for searches, which now find that by themselves.
    {"setOrthoDimension2D", Answer<0>}, {"setOrthoLimit", Answer<0>},
    {"zfar", SetFarDistance},           {"zfarLOD", SetDetailDistance},
    {"zfarShadows", SetShadowDistance}, {"zfarGlow", SetGlowDistance},
    {"zfarWaterDiv", SetWaterDivisor},
};

} // namespace

void BindCameraProjectionFunctions(Session& session) {
    BindHandlers(session, deviceHandlers, Gate::Device);
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::Start, KeepProjection);
    AddGameHook(session, GameMoment::Stop, RestoreProjection);
}
