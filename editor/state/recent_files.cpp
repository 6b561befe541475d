#include "editor/state/recent_files.h"

#include <algorithm>

#include "editor/state/editor_program.h"
#include "platform/ui/main_window.h"

void AddRecentFile(EditorProgram& program, std::string_view path) {
    auto& files = program.settings.recentFiles;
    // Its own old entry makes room, or else the oldest.
    const auto given = std::find(files.begin(), files.end() - 1, path);
    *given = path;
    std::rotate(files.begin(), given, given + 1);
    ShowRecentFiles(program);
}

void ShowRecentFiles(EditorProgram& program) {
    if (program.window == nullptr) {
        return;
    }
    for (int id = firstRecentFileCommand; const std::string& path : program.settings.recentFiles) {
        program.window->SetMenuText(id, path.empty() ? "<none>" : path);
        program.window->SetMenuEnabled(id++, !path.empty());
    }
}
