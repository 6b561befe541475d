#include "editor/shell/editor_window.h"

#include <utility>

#include "editor/commands/command_executor.h"
#include "editor/commands/menu_tree.h"
#include "editor/dialog_kit/pictures.h"
#include "editor/dialogs/information_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/projects/editor_start.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/module_windows.h"
#include "editor/projects/modules.h"
#include "editor/projects/new_scene.h"
#include "editor/projects/project_opening.h"
#include "editor/projects/temporary_backups.h"
#include "editor/projects/unsaved_work.h"
#include "editor/shell/editor_frame.h"
#include "editor/shell/pending_files.h"
#include "editor/shell/tool_buttons.h"
#include "editor/shell/tool_states.h"
#include "editor/shell/update_check.h"
#include "editor/shell/window_input.h"
#include "editor/state/recent_files.h"
#include "editor/state/settings_file.h"
#include "editor/tools/bank_keeping.h"
#include "engine/image/picture_files.h"
#include "platform/basics/version.h"
#include "platform/settings/settings.h"
#include "platform/ui/application.h"
#include "platform/ui/dialog.h"
#include "platform/ui/splash.h"

namespace {

constexpr int smallestWidth = 800, smallestHeight = 450; // points

std::unique_ptr<Splash> ShowSplash(const ProgramFolders& folders) {
    ImageBuffer picture;
    if (!LoadImageByExtension(JoinPath(folders.program, "splash.jpg"), picture)) {
        return nullptr;
    }
    return std::make_unique<Splash>(PictureForDialog(picture, picture.width), productName,
                                    "Version " + std::string(productVersion));
}

// Other programs of Brackfen find the editor by it. They can do without.
void WriteRegistryFolder(const ProgramFolders& folders) {
    const std::string path = JoinPath(folders.settings, "program.cfg");
    Settings values = ReadSettings(path);
    if (values["Dir"] != folders.program) {
        values["Dir"] = folders.program;
        static_cast<void>(SaveSettings(path, values));
    }
}

DialogFlow Greet(EditorProgram& program) {
    if (program.settings.advisesIndex >= 0) {
        co_await ShowAdvises(program);
        SaveEditorSettings(program);
    }
    CheckForUpdate(program);
}

} // namespace

EditorWindow::EditorWindow(EditorProgram& program) : program(program), window(Events()) {
    program.window = &window;
    UpdateGameHost(program);
}

EditorWindow::~EditorWindow() {
    // The drawing goes before the window that it shows in, and work on its scene before that.
    EndWork();
    WriteBankFiles(program, true);
    ShutdownDevice(program.device);
    program.window = nullptr;
    UpdateGameHost(program);
}

bool EditorWindow::Open(const StartOptions& options, std::string& error) {
    SetSkin(program.settings.uiTheme);
    std::unique_ptr<Splash> splash = options.quiet ? nullptr : ShowSplash(program.folders);
    WriteRegistryFolder(program.folders);
    FillWindow();
    window.Show(program.settings.startMaximized);
    canDraw = PrepareDevice(error);
    splash.reset();
    if (!canDraw) {
        return false;
    }
    window.PointerPosition(program.input.mouseX, program.input.mouseY);
    StartEnvironment(program);
    ResetEditorForNewScene(program);
    ReadBankFiles(program);
    UpdateToolbarButtonStates(program);
    start = options;
    RequestFrame(program);
    return true;
}

MainWindowEvents EditorWindow::Events() {
    return {
        .command =
            [this](int command) {
                if (!TakeModuleMenuCommand(program, command)) {
                    TakeMenuCommand(program, command);
                }
            },
        .choice =
            [this](int, int module) {
                if (canDraw && program.workerDone) {
                    LoadModuleByIndex(program, module);
                    RequestFrame(program);
                }
            },
        .choices = [this](int) { return RefreshModules(program); },
        .frame = [this] { RunPass(); },
        .key =
            [this](const KeyEvent& event) {
                if (canDraw) {
                    TakeKeyEvent(program, event);
                }
            },
        .mouse = [this](const MouseEvent& event) { TakeMouseEvent(program, event); },
        .filesDropped = [this](const auto& paths) { TakeDroppedFiles(program, paths); },
        .activated =
            [this](bool isActive) {
                program.input.hasLeftWindow |= !isActive;
                RequestFrame(program);
            },
        .closing = [this] { return MayClose(); },
    };
}

void EditorWindow::FillWindow() {
    ShowProjectTitle(program);
    window.SetMinimumSize(smallestWidth, smallestHeight);
    if (program.settings.firstRun) {
        const ScreenInfo screen = CurrentScreen();
        program.settings.windowWidth = screen.width;
        program.settings.windowHeight = screen.height;
    }
    window.SetSize(program.settings.windowWidth, program.settings.windowHeight);
    window.SetMenu(MenuBarItems());
    ShowRecentFiles(program);
    CreateRebarAndToolbar(window, RefreshModules(program));
}

bool EditorWindow::PrepareDevice(std::string& error) {
    RenderDevice& device = program.device;
    const NativeWindow native = window.Viewport();
    device.options = {.programFolder = program.folders.program,
                      .cacheFolder = program.folders.cache,
                      .logFolder = program.folders.data};
    SetDeviceWindow(device, {native.connection, native.window});
    if (!InitEditor(program, native.width, native.height) || device.swapChain == nullptr) {
        error = !device.error.empty() ? device.error
                                      : "The graphics driver can't draw into the window.";
        ShowTroubleshooting(program);
        return false;
    }
    AddEditorPanels(program);
    return true;
}

void EditorWindow::RunPass() {
    if (isInPass) {
        return;
    }
    const ScopedValue inPass(isInPass, true);
    const NativeWindow native = window.Viewport();
    // Without a picture the commands go on, so that the work can be saved.
    if (canDraw && !DrawEditorFrame(program, native.width, native.height)) {
        canDraw = false;
        ShowEditorCursor(program, true);
        ShowMessageText(program, program.device.error);
    }
    if (!canDraw) {
        FinishFrameInput(program); // commands wait behind clicks, which no frame takes any more
    }
    // Only now has the window its place, over which dialogs are centred.
    if (const std::optional<StartOptions> options = std::exchange(start, std::nullopt)) {
        ProcessPendingFiles(program, options->files);
        offersLostWork = true;
        greets = !options->quiet;
    }
    if (offersLostWork && !IsModalDialogOpen()) {
        offersLostWork = false;
        OfferLostWork(program);
    }
    // The advices wait until a project has opened, or has told why it can't.
    if (greets && !IsModalDialogOpen()) {
        greets = false;
        Greet(program);
    }
    RunPostedCommands(program);
    WriteBankFiles(program);
    KeepTemporaryBackups(program);
    if (!IsSceneBusy(program)) {
        UpdateToolbarButtonStates(program);
    }
}

void EditorWindow::RememberSize() {
    EditorSettings& settings = program.settings;
    window.Size(settings.windowWidth, settings.windowHeight);
    settings.startMaximized = window.Maximized();
    SaveEditorSettings(program);
}

bool EditorWindow::EndWork() {
    CancelLongEdit(program);
    program.opening.reset();
    return StopAllGames(program);
}

bool EditorWindow::MayClose() {
    const std::vector<int> unsaved = TabsWithChanges(program);
    if (unsaved.empty() || losesChanges) {
        RememberSize();
        // While the user can still see it and stop a script that takes long.
        const bool isSaved = EndWork();
        losesChanges &= isSaved;
        return isSaved;
    }
    AskAboutUnsavedWork(program, unsaved, "Quit", [this] {
        losesChanges = true;
        window.Close();
    });
    return false;
}
