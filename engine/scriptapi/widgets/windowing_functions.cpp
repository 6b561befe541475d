// The toolkit as a whole: its start, its look, its frame and its events.

#include "engine/render/render_device.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/widgets/script_toolkit.h"
#include "engine/session/game_host.h"
#include "platform/basics/utf8.h"

namespace {

constexpr int usualTexture = 998;

int TextureFrom(const ScriptCall& call) {
    return call.Int(0) < 0 ? usualTexture : call.Int(0);
}

int32_t Init(ScriptCall& call) {
    Toolkit& toolkit = ToolkitOf(call);
    const ScreenMetrics& screen = HostOf(call).screen;
    constexpr float usualDotsPerInch = 96;
    const float dotsPerInch = screen.screenDpiY > 1 ? screen.screenDpiY : usualDotsPerInch;
    toolkit.windowing.dialogTexture = toolkit.windowing.buttonTexture = TextureFrom(call);
    InitWindowingContext(
        toolkit, {.fontName = ToUtf8(call.Text(2)),
                  .scale = call.Float(1),
                  .viewInches = static_cast<float>(toolkit.windowing.viewHeight) / dotsPerInch,
                  .desktopScale = screen.displayScale});
    return 0;
}

int32_t Kill(ScriptCall& call) {
    FreeWindowingTextures(ToolkitOf(call));
    return 0;
}

// ---- The frame

void RunNativeEvents(Session& session) {
    for (const NativeEvent& event :
         std::exchange(RunShare<ScriptToolkit>(session).nativeEvents, {})) {
        if (event.source == WindowingSource::Dialog &&
            FindDialog(RunShare<ScriptToolkit>(session).toolkit, event.owner, event.dialogSerial) ==
                nullptr) {
            continue;
        }
        SetMessageOption(session, event.resultCode);
        RunWindowingEvents(session, event.source, event.owner, event.id);
    }
}

void DrawToolkit(Session& session, Toolkit& toolkit, WindowingFrame frame) {
    frame.interfaceScale = session.host->screen.displayScale;
    frame.nativeWindows = HasNativeWindows(session);
    const ScopedValue running(RunShare<ScriptToolkit>(session).isFrameRunning, true);
    RenderDevice& device = *session.host->device;
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderCull, cullForget);
    SetRenderState(device, renderCull, cullBack);
    RunWindowingFrame(toolkit, frame);
    SetRenderState(device, renderBlend, blendOff);
    SetRenderState(device, renderDepth, depthOn);
}

int32_t DrawFrame(ScriptCall& call) {
    DrawScriptWindowing(*call.session);
    return 0;
}

// ---- The look

template <int WindowingContext::*texture>
int32_t SetTexture(ScriptCall& call) {
    ToolkitOf(call).windowing.*texture = TextureFrom(call);
    return 0;
}

int32_t SetColour(ScriptCall& call) {
    constexpr Vec4 WindowingContext::*colours[] = {
        &WindowingContext::menuColour, &WindowingContext::titleColour,
        &WindowingContext::dialogColour, &WindowingContext::buttonColour};
    if (const auto* colour = ElementAt(call, 0, colours)) {
        ToolkitOf(call).windowing.** colour = {call.Float(1), call.Float(2), call.Float(3), 1};
    }
    return 0;
}

template <bool WindowingContext::*flag>
int32_t SetFlag(ScriptCall& call) {
    ToolkitOf(call).windowing.*flag = call.Int(0) != 0;
    return 0;
}

int32_t SetRelief(ScriptCall& call) {
    ToolkitOf(call).windowing.reliefSize = call.Int(0);
    return 0;
}

int32_t EnableKeyboard(ScriptCall& call) {
    ToolkitOf(call).windowing.keyboardEnabled = call.Int(0) == 1;
    return 0;
}

int32_t ShowKeyboard(ScriptCall& call) {
    ShowVirtualKeyboard(ToolkitOf(call), call.Int(0) == 1);
    return 0;
}

// ---- Events

template <WindowingSource source>
int32_t SetEvent(ScriptCall& call) {
    if (const ScriptFunction* function = NamedFunction(call, 2)) {
        AddWindowingEvent(
            *call.session,
            {.source = source, .owner = call.Int(0), .id = call.Int(1), .function = function});
    }
    return 0;
}

template <WindowingSource source>
int32_t ResetEvents(ScriptCall& call) {
    std::erase_if(RunShare<ScriptToolkit>(call).events,
                  [](const WindowingEvent& event) { return event.source == source; });
    return 0;
}

int32_t ResetToolEvents(ScriptCall& call) {
    RunShare<ScriptToolkit>(call).toolEvents.clear();
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"initWindowing", Init},
    {"killWindowing", Kill},
    {"drawAndManageWindowing", DrawFrame},
    {"textureWindowing", SetTexture<&WindowingContext::dialogTexture>},
    {"textureWindowingButton", SetTexture<&WindowingContext::buttonTexture>},
    {"colorWindowing", SetColour},
    {"quadLinesWindowing", SetFlag<&WindowingContext::frameLines>},
    {"quadLinesBlackWindowing", SetFlag<&WindowingContext::frameBlack>},
    {"quadLinesReliefWindowing", SetRelief},
    {"toggleVirtualKeyboard", EnableKeyboard},
    {"doVirtualKeyboard", ShowKeyboard},
    {"setEvent", SetEvent<WindowingSource::Dialog>},
    {"setEventMenu", SetEvent<WindowingSource::MenuBar>},
    {"setEventMenuContextual", SetEvent<WindowingSource::ContextualMenu>},
    {"resetEvents", ResetEvents<WindowingSource::Dialog>},
    {"resetEventsMenus", ResetEvents<WindowingSource::MenuBar>},
    {"resetEventsMenusContextuals", ResetEvents<WindowingSource::ContextualMenu>},
    {"resetEventsToolbar", ResetToolEvents},
};

} // namespace

void DrawScriptWindowing(Session& session) {
    if (RunShare<ScriptToolkit>(session).isFrameRunning) {
        return; // an event's function calls it
    }
    if (!session.host->input.foregroundInput) {
        DrawScriptWindowingAgain(session); // the user is in another tab
        return;
    }
    RunNativeEvents(session);
    DrawToolkit(
        session, ToolkitOf(session),
        {.runEvents = [&session](WindowingSource source, int owner,
                                 int id) { RunWindowingEvents(session, source, owner, id); },
         .setOption = [&session](int resultCode) { SetMessageOption(session, resultCode); }});
}

void DrawScriptWindowingAgain(Session& session) {
    Toolkit& toolkit = ToolkitOf(session);
    KeyTable noKeys;
    GameInput noInput = {.keys = &noKeys};
    toolkit.input = &noInput;
    WindowingContext& windowing = toolkit.windowing;
    windowing.frameUnits = 0;
    // The button seems to be up.
    const ScopedValue dragging(windowing.dragging, false);
    const ScopedValue clickTimer(windowing.clickTimer, 0.0f);
    const ScopedValue doubleClick(windowing.doubleClick, false);
    DrawToolkit(session, toolkit,
                {.runEvents = [](WindowingSource, int, int) {}, .setOption = [](int) {}});
    toolkit.input = &session.host->input;
}

void BindWidgetsWindowingFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
