// Painting the textures of objects, and editing their maps with the mouse.

#include "editor/commands/command.h"
#include "editor/dialogs/painting_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/panel_kit/panel_column.h"
#include "editor/state/editor_program.h"
#include "engine/edit/textures/painting_preparation.h"

namespace {

bool MaySwitchOn(EditorProgram& program) {
    if (!CurrentObject(CurrentScene(program))) {
        ShowStatusText(program, NothingToDo().message);
        return false;
    }
    if (MultiSelectLatch(CurrentEditor(program).modes, CurrentScene(program))) {
        ShowStatusText(program, "SWITCH THE OTHER MODE OFF FIRST");
        return false;
    }
    return true;
}

// Its window ends the painting when the mode is off.
void ToggleSpraying(EditorProgram& program, const CommandCall& call) {
    const SceneRecord& scene = CurrentScene(program);
    bool& isOn = CurrentEditor(program).modes.sprayMode;
    if (std::exchange(isOn, false) || !MaySwitchOn(program)) {
        return;
    }
    ShowPanel(program, "Mapper/Painting");
    if (IsReadyForPainting(scene, MeshOf(scene, *CurrentObject(scene)))) {
        isOn = true;
        ShowStatusText(program, "SPRAY FUNCTION");
    } else {
        PaintingPreparationDialog(program, call.id);
    }
}

constexpr Command rows[] = {
    {CommandId::Spray, "Spray Function", Needs::Nothing, ToggleSpraying},
};

} // namespace

std::span<const Command> PaintingCommands() {
    return rows;
}
