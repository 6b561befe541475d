// The end of the menu "Scripting": texts about the project, and its files for a release.

#include "editor/commands/command.h"
#include "editor/projects/project_reports.h"
#include "editor/projects/unsaved_work.h"
#include "editor/state/editor_program.h"
#include "editor/state/requests.h"
#include "engine/game/game_files.h"
#include "engine/scene/scene_record.h"

namespace {

void DescribeScenes(EditorProgram& program, const CommandCall&) {
    WriteProjectDump(program);
}

void ListFiles(EditorProgram& program, const CommandCall&) {
    WriteReleaseFileList(program, false);
}

void CopyFiles(EditorProgram& program, const CommandCall&) {
    ShowMessageText(program, "Do not forget to play the script before Release.");
    // The project's file is copied, too, with what is packed in it.
    Session& session = CurrentSession(program);
    SceneRecord& scene = CurrentScene(program);
    const std::vector<PackedFile> packedFiles = scene.packedFiles;
    session.project.hasChanges |=
        !RenewPackedFiles(session).renewed.empty() || !FindFilesThatSeemNewer(session).empty();
    scene.packedFiles = packedFiles; // saving renews them
    AskAboutUnsavedWork(program, "Release", [&program] { WriteReleaseFileList(program, true); });
}

constexpr Command rows[] = {
    {15841, "General Information File", Needs::Textures, DescribeScenes},
    {16492, "All Include Files Informations", Needs::Nothing, ListFiles},
    {16493, "Copy All Files to Release", Needs::Nothing, CopyFiles},
};

} // namespace

std::span<const Command> ReportCommands() {
    return rows;
}
