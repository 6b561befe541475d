#include "editor/shell/editor_window.h"

#include <algorithm>
#include <array>

#include "editor/commands/command_executor.h"
#include "editor/projects/editor_start.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/modules.h"
#include "editor/projects/project_commands.h"
#include "editor/projects/project_reports.h"
#include "editor/projects/scene_tab_bar.h"
#include "editor/state/editor_program.h"
#include "editor/viewport/object_view.h"
#include "engine/game/game_playing.h"
#include "engine/game/scene_render.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/texture_loading.h"
#include "engine/session/game_run.h"
#include "platform/system/machine.h"
#include "platform/ui/application.h"
#include "platform/ui/main_window.h"
#include "platform/ui/messages.h"

namespace {

enum Command {
    CommandTurn = 1,
    CommandWireframe,
    CommandResetView,
    CommandAddProject,
    CommandSaveAs,
    CommandExit = 40001,
    CommandLoad = 40003,
    CommandSave = 40004,
    CommandPlay = 57175,
    CommandFirstModule = 1000000
};

// These wait for the end of a module.
constexpr std::array projectCommands = {CommandExit, CommandLoad, CommandAddProject, CommandSave,
                                        CommandSaveAs};

constexpr MenuItem menu[] = {
    {.level = 0, .text = "Files"},
    {.level = 1, .text = "__O.V.Q.__________"},
    {.level = 1, .command = CommandLoad, .text = "Load", .shortcut = "Ctrl+O"},
    {.level = 1, .command = CommandAddProject, .text = "Load and add to scene"},
    {.level = 1, .command = CommandSave, .text = "Save", .shortcut = "Ctrl+S"},
    {.level = 1, .command = CommandSaveAs, .text = "Save as...", .shortcut = "Ctrl+Shift+S"},
    {.level = 1, .text = "__Quit_____________"},
    {.level = 1, .command = CommandExit, .text = "Exit", .shortcut = "Ctrl+Q"},
    {.level = 0, .text = "Viewing"},
    {.level = 1, .command = CommandTurn, .text = "Turn the object", .shortcut = "T"},
    {.level = 1, .command = CommandWireframe, .text = "Wireframe", .shortcut = "W"},
    {.level = 1, .command = CommandResetView, .text = "Reset the view", .shortcut = "Home"},
    {.level = 0, .text = "Animation"},
    {.level = 1, .command = CommandPlay, .text = "Play Animation", .shortcut = "Ctrl+P"},
    {.level = 0, .text = "Lighting"},
    {.level = 1, .text = "__Colors state____"},
    {.level = 1, .command = commandColoursAtStart, .text = "Color Default"},
    {.level = 1, .command = commandColoursAtLoading, .text = "Color at Loading"},
    {.level = 1, .text = "__Colors Presets__"},
    {.level = 1, .text = "Load Colors"},
    {.level = 2, .command = commandLoadColours, .text = "Color Preset 1"},
    {.level = 2, .command = commandLoadColours + 1, .text = "Color Preset 2"},
    {.level = 2, .command = commandLoadColours + 2, .text = "Color Preset 3"},
    {.level = 2, .command = commandLoadColours + 3, .text = "Color Preset 4"},
    {.level = 1, .text = "Save Colors"},
    {.level = 2, .command = commandSaveColours, .text = "Color Preset 1"},
    {.level = 2, .command = commandSaveColours + 1, .text = "Color Preset 2"},
    {.level = 2, .command = commandSaveColours + 2, .text = "Color Preset 3"},
    {.level = 2, .command = commandSaveColours + 3, .text = "Color Preset 4"},
    {.level = 0, .text = "Scripting"},
    {.level = 1, .text = "__Log______"},
    {.level = 1, .command = commandSceneInfos, .text = "General Information File"},
    {.level = 1, .command = commandListFiles, .text = "All Include Files Informations"},
    {.level = 1, .text = "__Prepare___"},
    {.level = 1, .command = commandCopyToRelease, .text = "Copy All Files to Release"},
};

constexpr ToolItem tools[] = {
    {.kind = ToolKind::Toggle, .command = CommandTurn, .text = "Turn"},
    {.kind = ToolKind::Toggle, .command = CommandWireframe, .text = "Wireframe"},
    {.kind = ToolKind::Gap},
    {.kind = ToolKind::Button, .command = CommandResetView, .text = "Reset"},
    {.kind = ToolKind::Gap},
    {.kind = ToolKind::Toggle, .command = CommandPlay, .text = "Play"},
};

} // namespace

struct EditorWindowState {
    explicit EditorWindowState(EditorProgram& program) : program(program), device(program.device) {}

    EditorProgram& program;
    RenderDevice& device;
    std::unique_ptr<MainWindow> window;
    std::unique_ptr<ObjectDrawing> object; // null: nothing can be drawn
    double lastFrameSeconds = 0;
    int pointerX = 0, pointerY = 0;
    bool pointerIsIn = false;
    bool dragging = false;
    bool losesChanges = false; // the user agreed to that

    ObjectView& View() { return *CurrentSession(program).editor->view; }
    SceneRecord& Scene() { return *CurrentSession(program).scenes->mainScene; }
    bool PrepareDevice(std::string& error);
    void Run(int command);
    void ShowModes();
    void UseMouse(const MouseEvent& event);
    void UseKey(const KeyEvent& event);
    void ShowMenu();
    // Whether the click was for what lies over the 3D view.
    bool ClickBars(const MouseEvent& event);
    void DrawFrame();
    void DrawProject(const NativeWindow& native, double seconds);
    void TakeLoadedTextures();
    void DrawBars(const NativeWindow& native, double seconds);
    void ShowFailure(const std::string& text);
    // False: the user is asked first, because changes would be lost.
    bool MayClose();
};

bool EditorWindowState::PrepareDevice(std::string& error) {
    const NativeWindow native = window->Viewport();
    device.options = {.programFolder = program.folders.program,
                      .cacheFolder = program.folders.cache,
                      .logFolder = program.folders.data};
    SetDeviceWindow(device, {native.connection, static_cast<uint32_t>(native.window)});
    if (!InitEditor(program, native.width, native.height) || device.swapChain == nullptr) {
        error = !device.error.empty() ? device.error
                                      : "The graphics driver can't draw into the window.";
        ShowTroubleshooting(program);
        return false;
    }
    StartEnvironment(program);
    object = PrepareObjectDrawing(device, MakeSampleObject(), MakeSampleTexture(), error);
    return object != nullptr;
}

void EditorWindowState::Run(int command) {
    if (IsSceneBusy(program) && command != CommandExit) {
        return; // opening was stopped, but its last step hasn't ended yet
    }
    ObjectView& view = View();
    if (std::ranges::find(projectCommands, command) != projectCommands.end()) {
        if (RefuseInModuleMode(program)) {
            return;
        }
        StopGame(program);
    }
    if (command >= CommandFirstModule) {
        LoadModuleByIndex(program, command - CommandFirstModule);
        window->RequestFrame();
        return;
    }
    if (RunColourCommand(program, command) || RunReportCommand(program, command)) {
        window->RequestFrame();
        return;
    }
    switch (command) {
        case CommandExit:
            window->Close();
            return;
        case CommandLoad:
            DoLoadProject(program);
            return;
        case CommandAddProject:
            DoLoadProject(program, {.merge = true});
            return;
        case CommandSave:
            DoSaveProject(program);
            return;
        case CommandSaveAs:
            DoSaveProjectAs(program);
            return;
        case CommandPlay:
            if (!RefuseInModuleMode(program)) {
                DoPlayGame(program);
            }
            break;
        case CommandTurn:
            view.turning = !view.turning;
            break;
        case CommandWireframe:
            view.wireframe = !view.wireframe;
            break;
        case CommandResetView:
            view = {.turning = view.turning};
            Scene().orbitAngles = startOrbit;
            break;
        default:
            PostCommand(program, command);
            return;
    }
    ShowModes();
    window->RequestFrame();
}

// With the modules that are there.
void EditorWindowState::ShowMenu() {
    std::vector<MenuItem> items(std::begin(menu), std::end(menu));
    if (!program.modules->entries.empty()) {
        items.push_back({.level = 0, .text = "Modules"});
    }
    for (int command = CommandFirstModule; const ModuleEntry& module : program.modules->entries) {
        items.push_back({.level = 1, .command = command++, .text = module.name});
    }
    window->SetMenu(items);
}

// Menu and tool bar show what is switched on.
void EditorWindowState::ShowModes() {
    ObjectView& view = View();
    for (const auto& [command, on] : {std::pair{CommandTurn, view.turning},
                                      {CommandWireframe, view.wireframe},
                                      {CommandPlay, CurrentSession(program).game->gameRunActive}}) {
        window->SetToolPressed(command, on);
        window->SetMenuChecked(command, on);
    }
}

void EditorWindowState::UseMouse(const MouseEvent& event) {
    ObjectView& view = View();
    if (event.action == MouseAction::Press && event.button == MouseButton::Left) {
        dragging = !ClickBars(event);
    } else if (event.action == MouseAction::Release && event.button == MouseButton::Left) {
        dragging = false;
    } else if (event.action == MouseAction::Move && dragging) {
        DragObjectView(view, static_cast<float>(event.x - pointerX),
                       static_cast<float>(event.y - pointerY), window->Viewport().height);
        OrbitScene(Scene(), event.x - pointerX, event.y - pointerY);
        ShowModes();
        window->RequestFrame();
    } else if (event.action == MouseAction::Wheel) {
        ZoomObjectView(view, event.wheel);
        ZoomScene(Scene(), event.wheel);
        window->RequestFrame();
    }
    const bool wasInBar = pointerIsIn && pointerY < program.tabBar->tabBarBottom;
    pointerIsIn = event.action != MouseAction::Leave;
    pointerX = event.x;
    pointerY = event.y;
    if (wasInBar || (pointerIsIn && pointerY < program.tabBar->tabBarBottom)) {
        window->RequestFrame(); // the bar shows what the pointer is on
    }
}

bool EditorWindowState::ClickBars(const MouseEvent& event) {
    const int width = window->Viewport().width;
    if (HandleSceneTabBar(program, width, event.x, event.y)) {
        window->RequestFrame();
        return true;
    }
    return ClickModuleTitle(program, event.x, event.y, width, program.layout.viewTop);
}

void EditorWindowState::UseKey(const KeyEvent& event) {
    if (event.down && !event.repeated && HandleSceneTabKey(program, event.key)) {
        window->RequestFrame();
    }
}

void EditorWindowState::DrawFrame() {
    const NativeWindow native = window->Viewport();
    if (object == nullptr || native.width <= 0 || native.height <= 0 || IsSceneBusy(program)) {
        return;
    }
    ObjectView& view = View();
    // After a pause (a hidden window) the view goes on from where it stood.
    const double now = ClockSeconds();
    const double seconds = std::min(now - lastFrameSeconds, 0.1);
    AdvanceObjectView(view, seconds);
    lastFrameSeconds = now;

    // Also brings back what a lost GPU had.
    if (!CreateOrResizeDevice(device, native.width, native.height)) {
        object = nullptr;
        ShowFailure(device.error);
        return;
    }
    AdvanceSceneTabBar(program, pointerIsIn ? pointerY : -1, seconds);
    BeginFrame(device);
    SetViewport(device, 0, program.layout.viewTop, native.width, native.height);
    PlayGames(program);
    ShowModes(); // commands end the turning, too, and so may another tab
    if (CurrentSession(program).game->scriptFramePresented) {
        window->RequestFrame();
        return;
    }
    if (CurrentSession(program).game->gameRunActive) {
        DrawGameView(CurrentSession(program));
    } else if (Scene().sceneLoaded) {
        DrawProject(native, seconds);
    } else {
        DrawObjectView(device, *object, view);
    }
    RunModuleFrame(program);
    DrawBars(native, seconds);
    PresentFrame(device);
    UpdateStatusTip(program);
    TakeLoadedTextures();
    const bool isMoving = view.turning || program.modules->running != nullptr ||
                          CurrentSession(program).game->gameRunActive;
    if (isMoving || device.status == GpuStatus::DeviceLost) {
        window->RequestFrame();
    }
}

void EditorWindowState::DrawBars(const NativeWindow& native, double seconds) {
    SetScreenTarget(device);
    SetRenderState(device, renderTarget, passRender);
    SetRenderState(device, renderStencil, stencilOff);
    SetRenderState(device, renderMultiTextureA, 0);
    SetRenderState(device, renderMultiTextureB, 0);
    SetRenderState(device, renderCull, cullBack);
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderBlend, blendAlpha);
    ResetViewport(device);
    DrawModuleTitle(program, native.width, program.layout.viewTop, seconds);
    DrawSceneTabBar(program, native.width, pointerX, pointerY, pointerIsIn && !dragging);
    Flush2DBatch(device);
    FlushLineBatch(device);
    SetRenderState(device, renderBlend, blendOff);
    SetRenderState(device, renderDepth, depthOn);
}

void EditorWindowState::DrawProject(const NativeWindow& native, double seconds) {
    Session& session = CurrentSession(program);
    SceneRecord& scene = *session.scenes->mainScene;
    if (View().turning) {
        TurnScene(scene, seconds);
    }
    DrawSceneView(session, native.width, std::max(native.height - program.layout.viewTop, 1),
                  View().wireframe);
}

// Textures come in while the scene is shown already. No picture waits for them.
void EditorWindowState::TakeLoadedTextures() {
    SceneRecord& scene = Scene();
    if (LoadDeferredTextures(scene)) {
        if (scene.textureLoading == nullptr) {
            ReleaseLoadData(scene);
        }
        window->RequestFrame();
    }
}

void EditorWindowState::ShowFailure(const std::string& text) {
    ShowMessage({.title = "Attention", .text = text});
}

bool EditorWindowState::MayClose() {
    std::string names;
    for (const std::unique_ptr<SceneTab>& tab : program.tabs.tabs) {
        if (tab->session->project.hasChanges) {
            names += "\n" + (tab->title.empty() ? "New project" : tab->title);
        }
    }
    if (names.empty() || losesChanges) {
        return true;
    }
    ShowMessage({.text = "These have changes that are not saved. Quit all the same ?\n" + names,
                 .buttons = {"Quit", "Forget"},
                 .defaultButton = 1},
                [this](int button) {
                    if (button == 0) {
                        losesChanges = true;
                        window->Close();
                    }
                });
    return false;
}

EditorWindow::EditorWindow(EditorProgram& program)
    : state(std::make_unique<EditorWindowState>(program)) {
    EditorWindowState* window = state.get();
    window->window = std::make_unique<MainWindow>(MainWindowEvents{
        .command = [window](int command) { window->Run(command); },
        .frame =
            [window] {
                window->DrawFrame();
                RunPostedCommands(window->program);
            },
        .resized = [window](int, int) { window->window->RequestFrame(); },
        .key = [window](const KeyEvent& event) { window->UseKey(event); },
        .mouse = [window](const MouseEvent& event) { window->UseMouse(event); },
        .filesDropped =
            [&program](const std::vector<std::string>& paths) {
                DoOpenDroppedFiles(program, paths);
            },
        .closing = [window] { return window->MayClose(); },
    });
    program.window = window->window.get();
    UpdateGameHost(program);
}

EditorWindow::~EditorWindow() {
    // The drawing goes before the window that it shows in, and work on its scene before that.
    state->program.opening.reset();
    StopAllGames(state->program);
    ShutdownDevice(state->device);
    state->program.window = nullptr;
    UpdateGameHost(state->program);
}

bool EditorWindow::Open(std::string& error) {
    MainWindow& window = *state->window;
    ShowProjectTitle(state->program);
    const ScreenInfo screen = CurrentScreen();
    window.SetSize(std::clamp(screen.width * 4 / 5, 800, 2700),
                   std::clamp(screen.height * 4 / 5, 600, 1500));
    window.SetMinimumSize(640, 480);
    state->program.modules->entries = ReadModules(state->program.folders.program + "/modules");
    state->ShowMenu();
    window.SetToolBar(tools);
    state->ShowModes();
    window.Show();
    state->lastFrameSeconds = ClockSeconds();
    if (!state->PrepareDevice(error)) {
        return false;
    }
    window.RequestFrame();
    return true;
}
