// The menu "Files": whole projects, and the files that are stored in them.

#include "editor/commands/command.h"
#include "editor/dialogs/android_dialog.h"
#include "editor/dialogs/included_files_dialog.h"
#include "editor/projects/load_dialog.h"
#include "editor/projects/new_scene.h"
#include "editor/projects/project_opening.h"
#include "editor/projects/project_saving.h"
#include "editor/state/recent_files.h"
#include "engine/edit/objects/included_files.h"
#include "platform/ui/main_window.h"

namespace {

void New(EditorProgram& program, const CommandCall&) {
    NewSceneDialog(program);
}

void Load(EditorProgram& program, const CommandCall&) {
    ShowLoadDialog(program);
}

void Save(EditorProgram& program, const CommandCall&) {
    ShowSaveDialog(program);
}

void OpenRecent(EditorProgram& program, const CommandCall& call) {
    const std::string& path = program.settings.recentFiles[call.id - firstRecentFileCommand];
    if (!path.empty()) {
        OpenProjectFiles(program, {path});
    }
}

void DataFiles(EditorProgram& program, const CommandCall& call) {
    IncludedFilesDialog(program, call.id);
}

void GenerateApk(EditorProgram& program, const CommandCall&) {
    AndroidBuildDialog(program);
}

// The window asks about unsaved work, as it does for its close box.
void Exit(EditorProgram& program, const CommandCall&) {
    if (program.window != nullptr) {
        program.window->Close();
    }
}

constexpr Command rows[] = {
    {CommandId::New, "New...", Needs::NoModule, New},
    {CommandId::Load, "Load", Needs::Textures | Needs::NoModule, Load},
    {CommandId::Save, "Save", Needs::Textures | Needs::NoModule, Save},
    {57202, "Add/Remove Data Files", Needs::NoModule, DataFiles},
    {16014, "Clear Data Files List", Needs::Nothing, ClearIncludedFiles},
    {16015, "Load All Data Files From Script", Needs::Nothing, IncludeScriptDataFiles},
    {57110, "Generate .APK", Needs::NoModule, GenerateApk},
    {1464, "File1", Needs::NoModule, OpenRecent},
    {1465, "File2", Needs::NoModule, OpenRecent},
    {1466, "File3", Needs::NoModule, OpenRecent},
    {1467, "File4", Needs::NoModule, OpenRecent},
    {1468, "File5", Needs::NoModule, OpenRecent},
    {1469, "File6", Needs::NoModule, OpenRecent},
    {1470, "File7", Needs::NoModule, OpenRecent},
    {1471, "File8", Needs::NoModule, OpenRecent},
    {1472, "File9", Needs::NoModule, OpenRecent},
    {1473, "File10", Needs::NoModule, OpenRecent},
    {CommandId::Exit, "Exit", Needs::NoModule, Exit},
};

} // namespace

std::span<const Command> FileCommands() {
    return rows;
}
