#pragma once

// For rows of commands that only select parts of the current object: {15768, "Select Unclosed",
// ofOne, Selects<Unclosed>}. What they select goes into the journal.

#include <type_traits>

#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/meshes/part_tags.h"

template <auto select>
Outcome Selects(Edit& edit, const CommandCall& call) {
    return SelectParts(edit, [&](Edit& run) { // at once
        if constexpr (std::is_invocable_v<decltype(select), Edit&, const CommandCall&>) {
            return select(run, call);
        } else {
            return select(run);
        }
    });
}

// The same, and clicks change the selection from then on: they make no faces, shapes or paths.
template <auto select>
void SelectsForClicks(EditorProgram& program, const CommandCall& call) {
    EditorModes& modes = CurrentEditor(program).modes;
    modes.faceCreationMode = modes.shapeSelectMode = modes.pathSelectMode = false;
    RunEdit(program, call.id, [call](Edit& edit) { return Selects<select>(edit, call); });
}
