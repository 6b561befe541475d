#pragma once

// For rows of commands that only select parts of the current object: {15768, "Select Unclosed",
// ofOne, Selects<Unclosed>}. What they select goes into the journal.

#include <type_traits>

#include "editor/commands/command.h"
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
