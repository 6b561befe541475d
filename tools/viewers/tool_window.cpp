#include "tools/viewers/tool_window.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>

#include "editor/state/mouse_events.h"
#include "platform/basics/text_numbers.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/system/machine.h"
#include "platform/ui/application.h"

namespace {

constexpr std::string_view settingsFile = "hlledit.cfg";
constexpr int smallestWidth = 400, smallestHeight = 600; // points

} // namespace

ToolWindow::ToolWindow(ToolWindowEvents events)
    : folders(FindProgramFolders()), events(std::move(events)), window(WindowEvents()) {
    device.options = {.programFolder = folders.program, .cacheFolder = folders.cache};
    ReadEditorSettings();
}

ToolWindow::~ToolWindow() {
    ShutdownDevice(device); // before the window that it shows in
    SaveEditorSettings();
}

bool ToolWindow::Open(std::string_view title, float height, float widthOfHeight,
                      std::string& error) {
    const ScreenInfo screen = CurrentScreen();
    const float points = std::floor(static_cast<float>(screen.height) * height);
    window.SetTitle(title);
    window.SetMinimumSize(smallestWidth, smallestHeight);
    window.SetSize(std::min(static_cast<int>(points * widthOfHeight), screen.width),
                   static_cast<int>(points));
    window.Show();
    const NativeWindow native = window.Viewport();
    SetDeviceWindow(device, {native.connection, native.window});
    canDraw =
        CreateOrResizeDevice(device, native.width, native.height) && device.swapChain != nullptr;
    error = device.error.empty() ? "The graphics driver can't draw into the window." : device.error;
    RequestFrame();
    return canDraw;
}

bool ToolWindow::DrawWithoutWindow(int width, int height, std::string& error) {
    const bool isDrawn = DrawFrame(width, height);
    error = device.error;
    return isDrawn;
}

PixelBox ToolWindow::Area() const {
    return {0, 0, static_cast<float>(device.screenWidth), static_cast<float>(device.screenHeight)};
}

float ToolWindow::PixelsPerPoint() const {
    return static_cast<float>(CurrentScreen().scale);
}

MainWindowEvents ToolWindow::WindowEvents() {
    return {
        .frame =
            [this] {
                const NativeWindow native = window.Viewport();
                canDraw = canDraw && DrawFrame(native.width, native.height);
            },
        .key =
            [this](const KeyEvent& event) {
                if (event.down) {
                    HeldKeys held = HeldKeysOf(window.Keys());
                    held.ctrl = held.ctrl && window.Keys().keyStates[Key::RightAlt] == 0; // AltGr
                    input.seconds = ClockSeconds(); // the last frame may be long ago
                    events.key(event, held);
                    hasNews = true;
                    RequestFrame();
                }
            },
        .mouse =
            [this](const MouseEvent& event) {
                AddMouseEvent(input, event);
                hasNews = true;
                RequestFrame();
            },
        .activated = [this](bool) { RequestFrame(); },
        .closing = [this] { return events.closing(); },
    };
}

bool ToolWindow::DrawFrame(int width, int height) {
    if (!CreateOrResizeDevice(device, width, height)) {
        return false;
    }
    input.seconds = ClockSeconds();
    input.keys = window.Keys();
    BeginFrame(device);
    SetViewport(device, 0, 0, width, height);
    ClearTargetBlack(device);
    BeginCanvas(canvas, device);
    events.draw();
    EndCanvas(canvas);
    SetScreenTarget(device);
    PresentFrame(device);
    if (device.status == GpuStatus::DeviceLost) {
        RequestFrame();
    }
    EndInputFrame(input);
    // What the mouse does to a text that has been drawn is seen in the next frame.
    if (std::exchange(hasNews, false)) {
        RequestFrame();
    }
    return true;
}

// The user's own file, or else one that ships with the program.
void ToolWindow::ReadEditorSettings() {
    for (const std::string& folder : {folders.settings, folders.program}) {
        if (const auto text = ReadTextFile(JoinPath(folder, settingsFile))) {
            constexpr int whole = 100;
            std::string_view rest = *text;
            rest.remove_prefix(std::min(rest.find(' '), rest.size()));
            rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
            const int percent = TakeInt(rest).value_or(whole);
            zoom = std::clamp(static_cast<float>(percent) / whole, 1.0f, 2.0f);
            return;
        }
    }
}

// The window is closing: a failure can only be told to the terminal.
void ToolWindow::SaveEditorSettings() const {
    const std::string path = JoinPath(folders.settings, settingsFile);
    const int percent = static_cast<int>(std::lround(100 * zoom));
    if (!SaveTextFile(path, "zoom " + std::to_string(percent) + "\n")) {
        std::fprintf(stderr, "The settings can't be saved: %s\n", path.c_str());
    }
}
