#include "engine/scriptapi/camera/view_matrices.h"

#include "engine/game/game_camera.h"
#include "engine/render/render_device.h"
#include "engine/session/game_host.h"

void LoadDerivedMatrices(Session& session) {
    const RenderDevice& device = *session.host->device;
    DerivedMatrices& derived = RunShare<DerivedMatrices>(session);
    Mat4Multiply(derived.worldView, device.worldMatrix, device.viewMatrix);
    Mat4Multiply(derived.worldViewProjection, derived.worldView, device.projectionMatrix);
    Mat4Multiply(derived.worldToScreen, derived.worldViewProjection, device.viewportMatrix);
    Mat4Multiply(derived.viewProjection, device.viewMatrix, device.projectionMatrix);
    Mat4Multiply(derived.viewToScreen, derived.viewProjection, device.viewportMatrix);
}

void ApplyCameraSettings(const ScriptCall& call) {
    UpdateScriptCameraView(*call.session);
    LoadDerivedMatrices(*call.session);
}
