#include "editor/projects/project_commands.h"

#include <algorithm>

#include "editor/dialog_kit/file_browser.h"
#include "editor/dialog_kit/progress_dialog.h"
#include "editor/projects/modules.h"
#include "editor/state/editor_program.h"
#include "engine/game/scene_render.h"
#include "engine/image/png.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/secondary_scene.h"
#include "platform/files/files.h"
#include "platform/ui/application.h"
#include "platform/ui/messages.h"

namespace {

constexpr const char* projectFiles = "*.ovq *.ovqvr *.bank";

bool IsBank(const std::string& path) {
    return FileExtensionUpper(path) == "BANK";
}

bool IsProjectFile(const std::string& path) {
    const std::string extension = FileExtensionUpper(path);
    return extension == "OVQ" || extension == "OVQVR" || IsBank(path);
}

// A bank is shared by projects: what is built with its textures is saved under a name of its own.
bool HasOwnFile(const OpenProject& project) {
    return !project.path.empty() && !IsBank(project.path);
}

// A small picture of the view, for lists of files.
void TakeThumbnail(Session& session, RenderDevice& device) {
    constexpr int widest = 350;
    SceneRecord& scene = *session.scenes->mainScene;
    ImageBuffer picture;
    if (!device.created || !scene.sceneLoaded) {
        return;
    }
    BeginFrame(device);
    DrawSceneView(session, device.screenWidth, device.screenHeight);
    if (ReadBackBuffer(device, picture) && picture.width > 0) {
        const int width = std::clamp(picture.width / 4, 1, widest);
        ImageResizeNearest(picture, width, std::max(picture.height * width / picture.width, 1));
        scene.thumbnailPng = EncodePngRgb(picture, 2);
    }
}

void SaveWithDialog(EditorProgram& program, const std::string& path) {
    ProgressDialog progress;
    OpenProgressDialog(progress, {.caption = "Saving..."});
    const ProjectSaveOptions options = {.backupFolder = program.folders.backups,
                                        .progress = [&](float fraction) {
                                            SetProgress(progress, fraction);
                                            KeepWindowsAlive();
                                        }};
    std::string error;
    const bool isSaved = SaveProjectNow(program, path, options, error);
    CloseProgressDialog(progress);
    if (!isSaved) {
        ShowMessage({.text = error});
    }
}

} // namespace

void DoLoadProject(EditorProgram& program, const ProjectOpenOptions& options) {
    AskForFile({.choice = FileChoice::Open,
                .title = options.merge ? "Load and add to scene" : "Load OVQ",
                .folder = ProjectFolder(CurrentSession(program).project),
                .patterns = projectFiles},
               [&program, options](const std::vector<std::string>& paths) {
                   OpenProjectFiles(program, paths, options);
               });
}

void DoOpenDroppedFiles(EditorProgram& program, const std::vector<std::string>& paths) {
    if (RefuseInModuleMode(program)) {
        return;
    }
    std::vector<std::string> projects;
    std::ranges::copy_if(paths, std::back_inserter(projects), IsProjectFile);
    if (projects.empty()) {
        ShowMessage({.text = "Only projects can be opened this way."});
        return;
    }
    // Each takes the place of the one before: only a bank leaves something to a project.
    std::ranges::stable_partition(projects, IsBank);
    projects.erase(std::ranges::unique(projects, {}, IsBank).begin(), projects.end());
    OpenProjectFiles(program, std::move(projects));
}

void DoSaveProject(EditorProgram& program) {
    const OpenProject& project = CurrentSession(program).project;
    if (HasOwnFile(project)) {
        SaveProjectTo(program, project.path);
    } else {
        DoSaveProjectAs(program);
    }
}

void DoSaveProjectAs(EditorProgram& program) {
    const OpenProject& project = CurrentSession(program).project;
    AskForFile({.choice = FileChoice::Save,
                .title = "Save OVQ",
                .folder = ProjectFolder(project),
                .name = HasOwnFile(project) ? ProjectName(project) : "new.ovq",
                .patterns = projectFiles},
               [&program](const std::vector<std::string>& paths) {
                   if (!paths.empty()) {
                       SaveProjectTo(program, paths.front());
                   }
               });
}

void SaveProjectTo(EditorProgram& program, std::string_view path) {
    const std::vector<std::string> problems =
        ProjectStorageProblems(*CurrentSession(program).scenes->mainScene);
    if (problems.empty()) {
        SaveWithDialog(program, std::string(path));
        return;
    }
    constexpr size_t longestList = 12;
    std::string text = "The project file has no room for all of it. This would be lost:\n";
    for (size_t i = 0; i < std::min(problems.size(), longestList); i++) {
        text += "\n" + problems[i];
    }
    if (problems.size() > longestList) {
        text += "\nand " + std::to_string(problems.size() - longestList) + " more";
    }
    ShowMessage({.text = text, .buttons = {"Save", "Forget"}, .defaultButton = 1},
                [&program, path = std::string(path)](int button) {
                    if (button == 0) {
                        SaveWithDialog(program, path);
                    }
                });
}

bool SaveProjectNow(EditorProgram& program, std::string_view path,
                    const ProjectSaveOptions& options, std::string& error) {
    Session& session = CurrentSession(program);
    SceneRecord& scene = *session.scenes->mainScene;
    TakeThumbnail(session, program.device);
    // Baked light that isn't shown no longer fits, as after a merge; opening would bring it back.
    ProjectSaveOptions fitting = options;
    fitting.bakedLight = options.bakedLight && scene.superRender;
    if (!SaveProjectFile(scene, path, fitting, error)) {
        return false;
    }
    session.project.hasChanges = false;
    SetProjectTitle(program, path);
    return true;
}
