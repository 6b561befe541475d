// The dialogs of the menu "Scripting".

#include "editor/commands/command.h"
#include "editor/dialogs/information_dialogs.h"
#include "editor/dialogs/script_dialogs.h"

namespace {

void EditJournal(EditorProgram& program, const CommandCall&) {
    JournalDialog(program);
}

void EditComment(EditorProgram& program, const CommandCall& call) {
    AskForComment(program, call.id);
}

void EditParameters(EditorProgram& program, const CommandCall& call) {
    ScriptParametersDialog(program, call.id);
}

void SetQuickScript(EditorProgram& program, const CommandCall& call) {
    QuickScriptDialog(program, call.id);
}

constexpr Command rows[] = {
    {40002, "Edit", Needs::NoModule, EditJournal},
    {451, "Comment", Needs::NoModule, EditComment},
    {541, "Parameters", Needs::NoModule, EditParameters},
    {642, "Quick Script Set", Needs::AddedObject | Needs::NoModule, SetQuickScript},
};

} // namespace

std::span<const Command> ScriptDialogCommands() {
    return rows;
}
