#include "engine/scriptapi/camera/view_matrices.h"

#include "engine/game/game_camera.h"
#include "engine/render/render_device.h"

void LoadDerivedMatrices(const ScriptCall& call) {
    const RenderDevice& device = DeviceOf(call);
    DerivedMatrices& derived = RunShare<DerivedMatrices>(call);
    Mat4Multiply(derived.worldView, device.worldMatrix, device.viewMatrix);
    Mat4Multiply(derived.worldViewProjection, derived.worldView, device.projectionMatrix);
    Mat4Multiply(derived.worldToScreen, derived.worldViewProjection, device.viewportMatrix);
    Mat4Multiply(derived.viewProjection, device.viewMatrix, device.projectionMatrix);
    Mat4Multiply(derived.viewToScreen, derived.viewProjection, device.viewportMatrix);
}

Mat4 LookMatrix(const Vec3& eye, const Vec3& target, float rollDegrees) {
    Mat4 look;
    Mat4LookAlong(look, eye, target - eye, rollDegrees);
    return look;
}

void ApplyCameraSettings(const ScriptCall& call) {
    UpdateScriptCameraView(*call.session);
    LoadDerivedMatrices(call);
}
