#include "editor/shell/vr_launch.h"

#include <atomic>
#include <filesystem>
#include <memory>
#include <utility>

#include "editor/canvas/canvas.h"
#include "editor/dialog_kit/dialog_flow.h"
#include "editor/dialog_kit/progress_dialog.h"
#include "editor/projects/project_reports.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "engine/game/game_files.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/projects/referenced_files.h"
#include "engine/session/game_run.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/jobs/run_in_memory.h"
#include "platform/system/programs.h"
#include "platform/ui/application.h"

namespace {

constexpr const char* temporaryProject = "temporary.ovqvr";
constexpr RgbColour darkGrey = {26, 26, 26}, white = {255, 255, 255};

// The program's share.
struct VrLaunch {
    ProgressDialog progress; // while the player's folder is filled
    Job job;
    // The thread that waits for the player's end may outlive the editor.
    std::shared_ptr<std::atomic<bool>> isPlaying = std::make_shared<std::atomic<bool>>(false);
};

bool IsButtonShown(EditorProgram& program) {
    constexpr unsigned hidingModes = Mode::Locked | Mode::Typing | Mode::MeshParts | Mode::Sculpt |
                                     Mode::BankBrowser | Mode::Mapper | Mode::Spray;
    return CurrentSession(program).game->scripts.usesSingleEyeDrawing &&
           InAnyMode(program, Mode::Rendered) && !InAnyMode(program, hidingModes);
}

PixelBox ButtonBox(const EditorProgram& program) {
    constexpr float part = 0.035f; // of the view's width
    const auto width = static_cast<float>(program.layout.viewportWidth);
    const auto height = static_cast<float>(program.layout.viewportHeight);
    const float side = part * width;
    return {width - side, height - side, 0.9f * side, 0.9f * side};
}

// Where the players lie, beside the editor or in its build folder.
std::string FindPlayer() {
    std::error_code problem;
    const std::filesystem::path editor = std::filesystem::read_symlink("/proc/self/exe", problem);
    for (const char* name : {"../players/OVQPlayerPCVR", "OVQPlayerPCVR"}) {
        if (const std::string path = ResolvePath(name, editor.parent_path().string());
            FileExists(path)) {
            return path;
        }
    }
    return {};
}

void StartPlayer(EditorProgram& program, const std::string& folder) {
    VrLaunch& launch = program.shares.Get<VrLaunch>();
    CloseProgressDialog(launch.progress);
    const std::string player = FindPlayer();
    if (player.empty()) {
        ShowMessageText(program,
                        "The player OVQPlayerPCVR isn't there yet. Type ./run OVQPlayerPCVR "
                        "in Brackfen's folder once: that builds it.");
        return;
    }
    *launch.isPlaying = true;
    if (!StartProgram({player, {"-data", folder}, folder},
                      [isPlaying = launch.isPlaying](int) { *isPlaying = false; })) {
        *launch.isPlaying = false;
        ShowMessageText(program, "The player OVQPlayerPCVR can't be started.");
    }
}

DialogFlow LaunchVr(EditorProgram& program) {
    const std::string folder = ResolvePath("VR/data", program.folders.data);
    VrLaunch& launch = program.shares.Get<VrLaunch>();
    if (*launch.isPlaying) { // it reads the files that would be written anew
        ShowStatusText(program, "The player is running.");
        co_return;
    }
    // The shown project is written as it is, all others are copied from their files. So is its own
    // file, if another level leads back to it.
    const ReferencedFiles files =
        FindReferencedFiles(AllScripts(CurrentScene(program)),
                            {.folders = {WorkFolder(CurrentSession(program).project)}});
    if (!co_await AskQuestion("Attention", UnsavedLevelsQuestion(program, PathsOf(files)),
                              "Play anyway")) {
        co_return;
    }
    OpenProgressDialog(launch.progress, {.caption = "Launching VR..."});
    SetProgress(launch.progress, 0);
    std::string error;
    if (!WriteVrProject(program, files, folder, error)) {
        CloseProgressDialog(launch.progress);
        ShowMessageText(program, error);
        co_return;
    }
    constexpr float savedPart = 0.25f;
    SetProgress(launch.progress, savedPart);
    launch.job = StartThread([&program, folder, files](JobControl& control) {
        static_cast<void>(RunInMemory([&] { CopyReferencedDataFiles(files, folder, &control); }));
        RunOnInterfaceThread([&program, folder] { StartPlayer(program, folder); });
    });
}

} // namespace

void DrawVrLaunchButton(EditorProgram& program) {
    if (!IsButtonShown(program)) {
        return;
    }
    EditorInput& input = program.input;
    const PixelBox box = ButtonBox(program);
    const bool isHovered =
        Contains(box, static_cast<float>(input.mouseX), static_cast<float>(input.mouseY));
    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, program.device);
    FillBox(canvas, box, isHovered ? AccentColour() : darkGrey, box.height / 5);
    DrawLabel(canvas, box, "VR", {static_cast<int>(box.height * 0.45f), Typeface::Bold}, white,
              TextAlign::Centre);
    EndCanvas(canvas);
    if (isHovered && std::exchange(input.pressed[leftButton], false)) {
        input.mouseButtons[leftButton] = false;
        LaunchVr(program);
    }
}

bool WriteVrProject(EditorProgram& program, const ReferencedFiles& beside,
                    const std::string& folder, std::string& error) {
    if (!MakeFolder(folder) ||
        !SaveTextFile(JoinPath(folder, "player.conf"), std::string(temporaryProject) + "\n")) {
        error = "The folder " + folder + " can't be written.";
        return false;
    }
    Session& session = CurrentSession(program);
    SceneRecord& scene = CurrentScene(program);
    const ScopedValue packedFiles(scene.packedFiles, scene.packedFiles); // playing changes nothing
    UnpackOutgrownFiles(scene, beside);
    RenewPackedFiles(session);
    SettleFilesThatSeemNewer(session, true);
    const ScopedValue thumbnail(scene.thumbnailPng, {});
    // Large, but quickly written and opened.
    return SaveProjectFile(scene, JoinPath(folder, temporaryProject),
                           {.unpackedBlocks = true, .rawTextures = true}, error);
}
