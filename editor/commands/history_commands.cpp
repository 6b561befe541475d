// Undo, and building the scene again from its journal.

#include <utility>

#include "editor/commands/command.h"
#include "editor/history/undo_history.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/lines/operation_lines.h"
#include "engine/scene/scene_lifecycle.h"

namespace {

void Undo(EditorProgram& program, const CommandCall&) {
    if (!UndoLastStep(program)) {
        ShowStatusText(program, "NOTHING TO UNDO");
    }
}

constexpr Command rows[] = {
    {CommandId::Undo, "Undo", Needs::Nothing, Undo},
};

} // namespace

std::span<const Command> HistoryCommands() {
    return rows;
}
