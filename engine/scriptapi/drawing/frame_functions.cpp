// The frame that a script draws by itself, and the render states of what it draws.

#include "engine/game/game_camera.h"
#include "engine/game/replaced_pictures.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"

namespace {

// ---- The frame

void ShowWholeView(const ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    const int width = ViewportWidth(*call.session), height = ViewportHeight(*call.session);
    SetViewport(device, 0, 0, width, height);
    SetProjectionForSize(device, width, height);
    SetViewMatrix(device, CurrentScene(call).viewMatrix);
}

int32_t BeginScriptFrame(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    call.session->game->scriptFramePresented = false;
    BeginFrame(device);
    device.textureBase = call.session->scenes->mainScene->textureSlotBase = 0;
    SetRenderState(device, renderTarget, screenTargetId);
    device.viewportMargin = 0;
    ShowWholeView(call);
    return 0;
}

int32_t EndScriptFrame(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    SetScreenTarget(device);
    ShowChangedSlots(*call.session->scenes->mainScene);
    const GameHost& host = HostOf(call);
    if (host.input.foregroundInput && !host.drawsOverScriptFrames) {
        PresentFrame(device);
    } else {
        Flush2DBatch(device); // the window shows another tab, or more than the game
    }
    call.session->game->scriptFramePresented = true;
    return 0;
}

int32_t ResetView(ScriptCall& call) {
    ShowWholeView(call);
    return 0;
}

// ---- Clearing

int32_t Clear(ScriptCall& call) {
    ClearTargetBlack(DeviceOf(call));
    return 0;
}

int32_t ClearToColor(ScriptCall& call) {
    ClearTarget(DeviceOf(call), call.Float(0), call.Float(1), call.Float(2), call.Float(3));
    return 0;
}

int32_t ClearDepthOnly(ScriptCall& call) {
    ClearDepth(DeviceOf(call));
    return 0;
}

int32_t ClearStencilMarks(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    ClearStencil(device);
    SetRenderState(device, renderStencil, stencilOff);
    SetRenderState(device, renderTarget, passRender);
    return 0;
}

// ---- States

template <RenderStateType type>
int32_t SetState(ScriptCall& call) {
    Flush2DBatch(DeviceOf(call));
    if (type == renderTarget) {
        KeepRenderTarget(*call.session, call.Int(0));
    }
    SetRenderState(DeviceOf(call), type, call.Int(0));
    return 0;
}

int32_t SetDepthBias(ScriptCall& call) {
    SetRenderState(DeviceOf(call), renderDepthBias, call.Int(0));
    return 0;
}

template <CullValue cull>
int32_t SetCulling(ScriptCall& call) {
    if (cull != cullNone) {
        SetRenderState(DeviceOf(call), renderCull, cullForget);
    }
    SetRenderState(DeviceOf(call), renderCull, cull);
    return 0;
}

int32_t DrawNormally(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    SetRenderState(device, renderStencil, stencilOff);
    SetRenderState(device, renderTarget, passRender);
    SetRenderState(device, renderDepthBias, 0);
    return 0;
}

int32_t DrawOnMarks(ScriptCall& call) {
    constexpr int stepsTowardsEye = 4;
    RenderDevice& device = DeviceOf(call);
    SetRenderState(device, renderTarget, passBoth);
    SetRenderState(device, renderStencil, stencilNotZero);
    SetRenderState(device, renderDepthBias, stepsTowardsEye);
    return 0;
}

int32_t SetClipping(ScriptCall& call) {
    CurrentScene(call).clipping = call.Float(0);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"renderBEGIN", BeginScriptFrame},
    {"renderEND", EndScriptFrame},
    {"renderSettings", ResetView},
    {"clearRender", Clear},
    {"clearRenderRGBA", ClearToColor},
    {"clearZBuffer", ClearDepthOnly},
    {"clearStencil", ClearStencilMarks},
    {"setZBuffer", SetState<renderDepth>},
    {"setAlphaBlending", SetState<renderBlend>},
    {"setAlphaTest", SetState<renderAlphaTest>},
    {"setStencil", SetState<renderStencil>},
    {"setRender", SetState<renderTarget>},
    {"setZBias", SetDepthBias},
    {"setCCW", SetCulling<cullBack>},
    {"setCW", SetCulling<cullFront>},
    {"setCullOFF", SetCulling<cullNone>},
    {"render", DrawNormally},
    {"both", DrawOnMarks},
    {"setClipping", SetClipping},
};

} // namespace

void BindDrawingFrameFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
