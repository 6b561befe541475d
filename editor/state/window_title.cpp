#include "editor/state/window_title.h"

#include "editor/state/editor_program.h"
#include "platform/ui/main_window.h"

void SetTitleProgress(EditorProgram& program, std::string_view text, int percent) {
    if (program.window == nullptr) {
        return;
    }
    std::string title = "Brackfen";
    if (!text.empty()) {
        title += " : " + std::string(text);
        title += percent > 0 ? " at " + std::to_string(percent) + " %..." : "";
    } else if (const std::string& path = CurrentSession(program).project.path; !path.empty()) {
        title += " \"" + path + "\"";
    }
    program.window->SetTitle(title);
}
