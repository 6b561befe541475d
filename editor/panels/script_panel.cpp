// The panel "Animation Script Options".

#include "editor/code/script_editor.h"
#include "editor/panels/panel_buttons.h"
#include "editor/panels/panel_parts.h"
#include "engine/scene/scene_record.h"
#include "engine/session/game_run.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/utf8.h"
#include "platform/ui/application.h"

namespace {

// Null: there is no declaration for it.
const char* DeclaredType(ScriptKind kind) {
    switch (kind) {
        case ScriptKind::Int:
            return "int";
        case ScriptKind::Float:
            return "float";
        case ScriptKind::IntArray:
            return "int*";
        case ScriptKind::FloatArray:
            return "float*";
        case ScriptKind::Structure:
            return "struct";
        case ScriptKind::String:
            return "char*";
        default:
            return nullptr;
    }
}

void CopyGlobalNames(EditorProgram& program, int) {
    const ProjectScripts& scripts = CurrentSession(program).game->scripts;
    const ScriptProgram* script = scripts.programs[scripts.shown].get();
    if (script == nullptr) {
        ShowStatusText(program, "The script is not compiled.");
        return;
    }
    std::string text;
    for (const ScriptVariable& variable : script->globals) {
        if (const char* type = DeclaredType(variable.kind)) {
            text += Joined(type, " ", variable.name, ";\n");
        }
    }
    SetClipboardText(text);
}

// The last one counts.
std::string ScriptName(std::string_view script) {
    constexpr std::string_view keyword = "#name ";
    for (size_t start = script.rfind(keyword); start != script.npos;
         start = script.substr(0, start).rfind(keyword)) {
        const std::string_view name = script.substr(start + keyword.size());
        if (const size_t length = name.find_first_of("\r\n"); length != 0 && !name.empty()) {
            return ToUtf8(name.substr(0, length));
        }
    }
    return "...";
}

} // namespace

std::span<const PanelButton> AnimationScriptOptionsButtons() {
    static constexpr PanelButton buttons[] = {
        {1, 1, SelectScriptSlot, 0}, {1, 2, SelectScriptSlot, 1}, {2, 1, SelectScriptSlot, 2},
        {2, 2, SelectScriptSlot, 3}, {7, 0, CopyGlobalNames},
    };
    return buttons;
}

void SyncScriptSlotButtons(EditorProgram& program) {
    const ProjectScripts& scripts = CurrentSession(program).game->scripts;
    LatchOnly(ItemOf(program, scriptOptionsTitle, 1), scripts.shown + 1);
    LatchOnly(ItemOf(program, scriptOptionsTitle, 2), scripts.shown - 1);
    if (FindPanelByTitle(Panels(program), scriptOptionsTitle)->open) {
        PanelTexts& texts = program.shares.Get<PanelTexts>();
        texts.scriptDisplayName = ScriptName(CurrentScene(program).scripts[scripts.shown]);
        texts.scriptCompileSummary = scripts.compileStatus.empty() ? "..." : scripts.compileStatus;
    }
}
