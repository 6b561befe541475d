// Commands that use the shape path.

#include "editor/commands/command.h"
#include "editor/dialog_kit/form.h"
#include "editor/history/run_edit.h"
#include "engine/edit/meshes/shape_warps.h"

namespace {

DialogFlow AskAndWarp(EditorProgram& program, int id) {
    int axis = 1;
    Form form = {.title = "Warp Object",
                 .rows = {ChoiceField("Blend from...", axis, {"X", "Y", "Z"})}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [axis](Edit& edit) { return WarpWithShaper(edit, axis); });
    }
}

void Warp(EditorProgram& program, const CommandCall& call) {
    AskAndWarp(program, call.id);
}

constexpr Command rows[] = {
    {57132, "Warp Object With Shaper", Needs::WorldObject | Needs::NoModule | Does::MoveObjects,
     Warp, 0, "warp object"},
};

} // namespace

std::span<const Command> ShaperCommands() {
    return rows;
}
