// How large the screen and the render targets are.

#include "engine/game/game_camera.h"
#include "engine/render/render_device.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/session/game_host.h"

namespace {

int32_t GetTargetWidth(ScriptCall& call) {
    return CurrentTargetWidth(DeviceOf(call));
}

int32_t GetTargetHeight(ScriptCall& call) {
    return CurrentTargetHeight(DeviceOf(call));
}

// On the screen the part that shows the scene.
int32_t GetViewWidth(ScriptCall& call) {
    return IsTargetScreen(DeviceOf(call)) ? ViewportWidth(*call.session) : GetTargetWidth(call);
}

int32_t GetViewHeight(ScriptCall& call) {
    return IsTargetScreen(DeviceOf(call)) ? ViewportHeight(*call.session) : GetTargetHeight(call);
}

// Of the first 17 targets; scripts count on 0 for the others.
int32_t GetSurfaceSize(ScriptCall& call) {
    constexpr int targetsWithSize = 17;
    const int target = RenderTargetIndex(call.Int(0));
    return target >= 0 && target < targetsWithSize ? DeviceOf(call).renderTargets[target].size : 0;
}

template <float ScreenMetrics::*measure>
float GetMeasure(ScriptCall& call) {
    return HostOf(call).screen.*measure;
}

// By how much an interface has to grow so that it is as large as on a usual screen.
float GetScale(ScriptCall& call) {
    constexpr float usualDotsPerInch = 110, usualInches = 20;
    const ScreenMetrics& screen = HostOf(call).screen;
    return std::hypot(screen.screenDpiX, screen.screenDpiY) / usualDotsPerInch *
           screen.screenInches / usualInches * screen.displayScale;
}

int32_t IsHighResolution(ScriptCall& call) {
    constexpr int widestUsual = 2100;
    return DeviceOf(call).screenWidth > widestUsual;
}

int32_t IsFine(ScriptCall& call) {
    constexpr float largestUsual = 1.1f;
    return HostOf(call).screen.displayScale > largestUsual;
}

constexpr ScriptHandler handlers[] = {
    {"xRender", GetTargetWidth},
    {"getScreenWidth", GetTargetWidth},
    {"yRender", GetTargetHeight},
    {"getScreenHeight", GetTargetHeight},
    {"getScreenX", GetViewWidth},
    {"getScreenY", GetViewHeight},
    {"getSurfaceSize", GetSurfaceSize},
    {"getScreenDPI", GetMeasure<&ScreenMetrics::screenDpiX>},
    {"getScreenInches", GetMeasure<&ScreenMetrics::screenInches>},
    {"getScreenScale", GetScale},
    {"getDesktopScale", GetMeasure<&ScreenMetrics::displayScale>},
    {"isHighRes", IsHighResolution},
    {"isRetina", IsFine},
};

} // namespace

void BindCameraScreenFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
