// What the screen shows while a long script function runs.

#include "engine/render/builtin_textures.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/script/gate.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/session/game_host.h"

namespace {

// Over the whole screen, also where the editor had its panels. `draw` gets its size.
template <class Draw>
void ShowFrame(Session& session, int depth, Draw draw) {
    RenderDevice& device = *session.host->device;
    const int width = device.screenWidth, height = device.screenHeight;
    Flush2DBatch(device);
    BeginFrame(device);
    {
        const DeviceScope scope(device);
        SelectRenderTarget(device, screenTargetId);
        ClearTargetBlack(device);
        SetViewport(device, 0, 0, width, height);
        SetProjectionForSize(device, width, height);
        SetRenderState(device, renderDepth, depth);
        SetRenderState(device, renderCull, cullBack);
        draw(static_cast<float>(width), static_cast<float>(height));
        Flush2DBatch(device);
    }
    SetScreenTarget(device);
    PresentFrame(device);
}

// A white bar in a grey frame, across the middle.
void DrawProgressBar(Session& session, float done) {
    constexpr float halfHeightOfView = 0.04f, grey = 0.25f;
    ShowFrame(session, depthOff, [&](float width, float height) {
        RenderDevice& device = *session.host->device;
        const float half = halfHeightOfView * height;
        SetCurrentTexture(device, whiteTexture);
        DrawQuad2D(device, 0, height / 2 - half - 1, width, 2 * half + 2, 0, 0, 1, 1, grey, grey,
                   grey);
        DrawQuad2D(device, 1, height / 2 - half, (width - 2) * done, 2 * half, 0, 0, 1, 1, 1, 1, 1);
    });
}

int32_t ShowProgressBar(ScriptCall& call) {
    SetProgressCallback(call.context,
                        [&session = *call.session](float done) { DrawProgressBar(session, done); });
    return 0;
}

// The function draws whenever another tenth is done.
int32_t ShowCustomProgress(ScriptCall& call) {
    constexpr float step = 0.1f;
    const ScriptCallback draw = NamedFunction(call, 0);
    if (!draw) {
        return -1;
    }
    SetProgressCallback(call.context, [&session = *call.session, draw,
                                       last = std::make_shared<float>(-1.0f)](float done) {
        if (done - *last > step) {
            *last = done;
            ShowFrame(session, depthOn, [&](float, float) { RunCallback(session, draw, {done}); });
        }
    });
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"DrawProgress", ShowProgressBar},
    {"DrawCustomProgress", ShowCustomProgress},
};

} // namespace

void BindMachineProgressFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
