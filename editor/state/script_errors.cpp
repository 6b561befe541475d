#include "editor/state/script_errors.h"

#include "editor/state/editor_program.h"
#include "engine/session/game_run.h"
#include "platform/basics/text_numbers.h"
#include "platform/ui/messages.h"

void ReportScriptErrors(EditorProgram& program) {
    ShowMessage({.text = "Errors found in script...Cannot compile !"});
    Session& session = CurrentSession(program);
    ReportFunctionErrors(session.editor->scriptErrors, session.game->scripts.errors, 0);
}

void ReportFunctionErrors(ScriptErrors& errors, std::vector<std::string>& scriptCompileErrors,
                          int lineOffset) {
    constexpr std::string_view beforeNumber = "In line ";
    constexpr size_t longestMessage = 1024;
    bool isFirst = true;
    for (const std::string& text : scriptCompileErrors) {
        const size_t comma = text.find(',');
        if (comma != std::string::npos && text.starts_with(beforeNumber)) {
            const std::string_view number = std::string_view(text).substr(beforeNumber.size());
            const int line = ParseInt(number) + lineOffset;
            errors.lines.push_back({text.substr(comma + 1, longestMessage), line});
            if (isFirst) {
                errors.firstErrorLine = errors.shownLine = line;
            }
        }
        isFirst = false;
    }
    scriptCompileErrors.clear();
}
