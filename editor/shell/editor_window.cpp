#include "editor/shell/editor_window.h"

#include <algorithm>
#include <array>

#include "editor/shell/editor_state.h"
#include "platform/system/machine.h"
#include "platform/ui/application.h"
#include "platform/ui/main_window.h"
#include "platform/ui/messages.h"

namespace {

enum Command { CommandExit = 40001, CommandTurn = 1, CommandWireframe, CommandResetView };

constexpr MenuItem menu[] = {
    {.level = 0, .text = "Files"},
    {.level = 1, .command = CommandExit, .text = "Exit", .shortcut = "Ctrl+Q"},
    {.level = 0, .text = "Viewing"},
    {.level = 1, .command = CommandTurn, .text = "Turn the object", .shortcut = "T"},
    {.level = 1, .command = CommandWireframe, .text = "Wireframe", .shortcut = "W"},
    {.level = 1, .command = CommandResetView, .text = "Reset the view", .shortcut = "Home"},
};

constexpr ToolItem tools[] = {
    {.kind = ToolKind::Toggle, .command = CommandTurn, .text = "Turn"},
    {.kind = ToolKind::Toggle, .command = CommandWireframe, .text = "Wireframe"},
    {.kind = ToolKind::Gap},
    {.kind = ToolKind::Button, .command = CommandResetView, .text = "Reset"},
};

} // namespace

// Members are let go in the opposite order: the window's swap chain and all GPU objects go before
// the device.
struct EditorWindowState {
    explicit EditorWindowState(Session& session) : session(session), view(session.editor->view) {}

    Session& session;
    ObjectView& view;
    std::unique_ptr<MainWindow> window;
    std::unique_ptr<GpuDevice> gpu;
    std::unique_ptr<ObjectDrawing> object;
    std::unique_ptr<GpuSwapChain> swapChain;
    std::unique_ptr<GpuTarget> target;
    double lastFrameSeconds = 0;
    int pointerX = 0, pointerY = 0;
    bool dragging = false;

    bool PrepareGpu(std::string& error);
    void Run(int command);
    void ShowModes();
    void UseMouse(const MouseEvent& event);
    void DrawFrame();
    void ShowFailure(const std::string& text);
};

bool EditorWindowState::PrepareGpu(std::string& error) {
    target = nullptr;
    swapChain = nullptr;
    object = nullptr;
    gpu = CreateGpuDevice({.pipelineCacheFile = session.folders.cache + "/pipelines"}, error);
    if (!gpu) {
        return false;
    }
    object = PrepareObjectDrawing(*gpu, MakeSampleObject(), MakeSampleTexture(),
                                  session.folders.cache, error);
    if (!object) {
        return false;
    }
    const NativeWindow native = window->Viewport();
    swapChain = gpu->CreateSwapChain({native.connection, static_cast<uint32_t>(native.window)});
    if (!swapChain) {
        error = "The graphics driver can't draw into the window.";
        return false;
    }
    return true;
}

void EditorWindowState::Run(int command) {
    switch (command) {
        case CommandExit:
            window->Close();
            return;
        case CommandTurn:
            view.turning = !view.turning;
            break;
        case CommandWireframe:
            view.wireframe = !view.wireframe;
            break;
        case CommandResetView:
            view = ObjectView();
            break;
        default:
            return;
    }
    ShowModes();
    window->RequestFrame();
}

// Menu and tool bar show what is switched on.
void EditorWindowState::ShowModes() {
    for (const auto& [command, on] :
         {std::pair{CommandTurn, view.turning}, {CommandWireframe, view.wireframe}}) {
        window->SetToolPressed(command, on);
        window->SetMenuChecked(command, on);
    }
}

void EditorWindowState::UseMouse(const MouseEvent& event) {
    if (event.action == MouseAction::Press && event.button == MouseButton::Left) {
        dragging = true;
    } else if (event.action == MouseAction::Release && event.button == MouseButton::Left) {
        dragging = false;
    } else if (event.action == MouseAction::Move && dragging) {
        DragObjectView(view, static_cast<float>(event.x - pointerX),
                       static_cast<float>(event.y - pointerY), window->Viewport().height);
        ShowModes();
        window->RequestFrame();
    } else if (event.action == MouseAction::Wheel) {
        ZoomObjectView(view, event.wheel);
        window->RequestFrame();
    }
    pointerX = event.x;
    pointerY = event.y;
}

void EditorWindowState::DrawFrame() {
    const NativeWindow native = window->Viewport();
    if (!gpu || native.width <= 0 || native.height <= 0) {
        return;
    }
    // After a pause (a hidden window) the view goes on from where it stood.
    const double now = ClockSeconds();
    AdvanceObjectView(view, std::min(now - lastFrameSeconds, 0.1));
    lastFrameSeconds = now;

    if (!target || target->color->width != native.width || target->color->height != native.height) {
        target = gpu->CreateTarget(native.width, native.height);
    }
    GpuStatus status = GpuStatus::OutOfMemory;
    if (target) {
        DrawObjectView(*gpu, *target, *object, view);
        status = gpu->Present(*swapChain, *target->color);
    }
    if (status == GpuStatus::DeviceLost) {
        std::string error;
        if (!PrepareGpu(error)) {
            gpu = nullptr;
            ShowFailure(error);
            return;
        }
    }
    if (view.turning || status == GpuStatus::DeviceLost) {
        window->RequestFrame();
    }
}

void EditorWindowState::ShowFailure(const std::string& text) {
    ShowMessage({.title = "Attention", .text = text});
}

EditorWindow::EditorWindow(Session& session) : state(std::make_unique<EditorWindowState>(session)) {
    EditorWindowState* window = state.get();
    window->window = std::make_unique<MainWindow>(MainWindowEvents{
        .command = [window](int command) { window->Run(command); },
        .frame = [window] { window->DrawFrame(); },
        .resized = [window](int, int) { window->window->RequestFrame(); },
        .mouse = [window](const MouseEvent& event) { window->UseMouse(event); },
    });
}

EditorWindow::~EditorWindow() {
    // The drawing goes before the window that it shows in.
    state->target = nullptr;
    state->swapChain = nullptr;
    state->object = nullptr;
    state->gpu = nullptr;
}

bool EditorWindow::Open(std::string& error) {
    MainWindow& window = *state->window;
    window.SetTitle("Brackfen");
    const ScreenInfo screen = CurrentScreen();
    window.SetSize(std::clamp(screen.width * 4 / 5, 800, 2700),
                   std::clamp(screen.height * 4 / 5, 600, 1500));
    window.SetMinimumSize(640, 480);
    window.SetMenu(menu);
    window.SetToolBar(tools, {});
    state->ShowModes();
    window.Show();
    state->lastFrameSeconds = ClockSeconds();
    if (!state->PrepareGpu(error)) {
        return false;
    }
    window.RequestFrame();
    return true;
}
