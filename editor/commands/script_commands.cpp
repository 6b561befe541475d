// The menu "Scripting" and the menus of the editors of scripts and effects.

#include <utility>

#include "editor/code/panes/text_keys.h"
#include "editor/code/script_editor.h"
#include "editor/code/shader_editor.h"
#include "editor/commands/command.h"
#include "editor/dialog_kit/file_browser.h"
#include "editor/projects/effect_files.h"
#include "editor/projects/game_commands.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/session/game_run.h"
#include "platform/basics/utf8.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

void EditScript(EditorProgram& program, const CommandCall&) {
    const bool wasShown =
        InAnyMode(program, Mode::CodeEditor) && !CurrentEditor(program).modes.shaderEditorShown;
    ToggleScriptEditor(program);
    if (wasShown) {
        SyncScriptTexts(program);
        CompileScriptCommand(program);
        // Errors don't open it again, but wait at the cursor.
        const int line = std::exchange(CurrentEditor(program).scriptErrors.shownLine, 0);
        if (line > 0) {
            MoveCursorTo(ShownScript(program), line - 1, 0);
        }
    }
}

void CompileScript(EditorProgram& program, const CommandCall&) {
    SyncScriptTexts(program);
    CompileScriptCommand(program);
}

void CheckScript(EditorProgram& program, const CommandCall&) {
    SyncScriptTexts(program);
    CheckScriptCommand(program);
}

// ---- In the editor of scripts

void CutText(EditorProgram& program, const CommandCall&) {
    CutSelection(ShownScript(program), EditorClipboard());
}

void CopyText(EditorProgram& program, const CommandCall&) {
    CopySelection(ShownScript(program), EditorClipboard());
}

void PasteText(EditorProgram& program, const CommandCall&) {
    PasteClipboard(ShownScript(program), EditorClipboard());
}

void StepPosition(EditorProgram& program, const CommandCall& call) {
    NavigatePositionHistory(ShownScript(program), call.level == 0);
}

void FindDefinitionOfWord(EditorProgram& program, const CommandCall&) {
    GoToScriptDefinition(program);
}

// The file whose name is marked in the script.
void OpenNamedEffect(EditorProgram& program, const CommandCall&) {
    OpenShader(program, ToUtf8(SelectedText(ShownScript(program))));
}

// ---- In the editor of effects

void CutShader(EditorProgram& program, const CommandCall&) {
    CutSelection(ShownShader(program), EditorClipboard());
}

void CopyShader(EditorProgram& program, const CommandCall&) {
    CopySelection(ShownShader(program), EditorClipboard());
}

void PasteShader(EditorProgram& program, const CommandCall&) {
    PasteClipboard(ShownShader(program), EditorClipboard());
}

void CompileShader(EditorProgram& program, const CommandCall&) {
    CompileShownShader(program);
}

void SaveShader(EditorProgram& program, const CommandCall&) {
    SaveShownShader(program);
}

DialogFlow AskForEffect(EditorProgram& program) {
    FileQuestion question = {.title = "Shaders Edit",
                             .folder = WorkFolder(CurrentSession(program).project),
                             .patterns = "*.shd"};
    if (const FileAnswer answer = co_await Ask(question)) {
        OpenShader(program, answer.paths.front());
    }
}

void LoadShader(EditorProgram& program, const CommandCall&) {
    AskForEffect(program);
}

void CreateShader(EditorProgram& program, const CommandCall&) {
    OpenShader(program, JoinPath(WorkFolder(CurrentSession(program).project), "shader.shd"));
}

constexpr Command rows[] = {
    {453, "Edit", Needs::NoModule, EditScript},
    {616, "Compile", Needs::NoModule, CompileScript},
    {601, "Debug", Needs::NoModule, CheckScript},
    {705, "Edit Shaders", Needs::NoModule, LoadShader},
    {15850, "Create a Shader", Needs::Nothing, CreateShader},

    {58000, "Go to Definition", Needs::NoModule, FindDefinitionOfWord},
    {58001, "Open File...", Needs::NoModule, OpenNamedEffect},
    {58002, "Cut", Needs::NoModule, CutText},
    {58003, "Copy", Needs::NoModule, CopyText},
    {58004, "Paste", Needs::NoModule | Does::ChangeObjects, PasteText},
    {16482, "Prev", Needs::Nothing, StepPosition, 0},
    {16483, "Next", Needs::Nothing, StepPosition, 1},

    {15854, "Cut", Needs::Nothing, CutShader},
    {15855, "Copy", Needs::Nothing, CopyShader},
    {15856, "Paste", Needs::Nothing, PasteShader},
    {15852, "Compile", Needs::Nothing, CompileShader},
    {15857, "Load Shader", Needs::Nothing, LoadShader},
    {15853, "Save Shader", Needs::Nothing, SaveShader},
};

} // namespace

std::span<const Command> ScriptCommands() {
    return rows;
}
