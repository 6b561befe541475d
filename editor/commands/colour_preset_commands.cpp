// The stored colours of the menu "Lighting". With Shift the daylight's direction is loaded, too.

#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/state/colour_backup.h"
#include "editor/state/colour_presets.h"
#include "editor/state/editor_program.h"
#include "editor/state/requests.h"
#include "engine/scene/scene_record.h"

namespace {

std::string_view TipOfLoading(int preset) {
    return preset == colourPresetAtStart     ? "COLOR DEFAULT"
           : preset == colourPresetAtLoading ? "COLOR LOAD"
                                             : "LOAD COLOR PRESET";
}

void LoadColours(EditorProgram& program, const CommandCall& call) {
    RunEdit(program, call.id, [&program, call](Edit&) {
        ApplyColourPreset(program, call.level, call.keys.shift);
        return Done(TipOfLoading(call.level));
    });
}

void SaveColours(EditorProgram& program, const CommandCall& call) {
    SaveColourPreset(program, call.level);
    ShowStatusText(program, "SAVE COLOR PRESET");
}

void BackupSceneColors(EditorProgram& program, const CommandCall&) {
    ColourBackupOf(program) = LightingOf(CurrentScene(program));
}

void RestoreSceneColors(EditorProgram& program, const CommandCall& call) {
    RunEdit(program, call.id, [backup = ColourBackupOf(program)](Edit& edit) {
        if (!backup) {
            return NothingToDo();
        }
        ApplyLighting(edit.scene, *backup, false);
        return Done();
    });
}

constexpr Command rows[] = {
    {15811, "Backup Colors", Needs::Nothing, BackupSceneColors},
    {15812, "Restore Colors", Needs::Nothing, RestoreSceneColors},
    {16375, "Color Default", Needs::Nothing, LoadColours, colourPresetAtStart},
    {16376, "Color at Loading", Needs::Nothing, LoadColours, colourPresetAtLoading},
    {16100, "Color Preset 1", Needs::Nothing, LoadColours, 0},
    {16101, "Color Preset 2", Needs::Nothing, LoadColours, 1},
    {16102, "Color Preset 3", Needs::Nothing, LoadColours, 2},
    {16103, "Color Preset 4", Needs::Nothing, LoadColours, 3},
    {16104, "Color Preset 1", Needs::Nothing, SaveColours, 0},
    {16105, "Color Preset 2", Needs::Nothing, SaveColours, 1},
    {16106, "Color Preset 3", Needs::Nothing, SaveColours, 2},
    {16107, "Color Preset 4", Needs::Nothing, SaveColours, 3},
};

} // namespace

std::span<const Command> ColourPresetCommands() {
    return rows;
}
