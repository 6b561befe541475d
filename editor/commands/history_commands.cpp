// Undo, and building the scene again from its journal.

#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/lines/operation_lines.h"

namespace {

void Undo(EditorProgram& program, const CommandCall&) {
    UndoForUser(program);
}

void Replay(EditorProgram& program, const CommandCall& call) {
    CurrentEditor(program).modes.faceCreationMode = false;
    RunEdit(program, call.id, ReplayOperationJournal);
}

constexpr Command rows[] = {
    {CommandId::Undo, "Undo", Needs::NoModule | Does::ChangeObjects, Undo},
    {CommandId::ReplayJournal, "Replay the journal", Needs::NoModule, Replay},
};

} // namespace

std::span<const Command> HistoryCommands() {
    return rows;
}
