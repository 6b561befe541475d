// The popup "Volumes" of the Create menus, and the cut into tiles.

#include "editor/commands/command.h"
#include "editor/dialog_kit/form.h"
#include "editor/dialogs/object_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/meshes/fusion_merge.h"
#include "engine/edit/meshes/mesh_cuts.h"
#include "engine/edit/meshes/relief_pictures.h"
#include "engine/edit/meshes/volume_booleans.h"
#include "engine/edit/objects/positioning.h"

namespace {

// The level is 1 in the popup "Full Boolean".
template <VolumeBoolean kind>
Outcome Combine(Edit& edit, const CommandCall& call) {
    return BooleanOperation(
        edit, {.kind = kind, .fullCutting = call.level == 1, .exactTest = call.keys.shift});
}

Outcome Fuse(Edit& edit, const CommandCall& call) {
    return FusionMerge(edit, call.keys.shift);
}

DialogFlow AskForTiles(EditorProgram& program, int id) {
    if (const std::optional<CuttingSizes> sizes = co_await AskForCuttingSizes(program)) {
        RunEdit(program, id, [sizes = *sizes](Edit& edit) {
            return CutIntoTiles(edit,
                                {sizes.borderX, sizes.borderZ, sizes.dimensionX, sizes.dimensionZ});
        });
    }
}

void CutTiles(EditorProgram& program, const CommandCall& call) {
    AskForTiles(program, call.id);
}

DialogFlow AskForGap(EditorProgram& program, int id, bool parts, bool keepsRelief) {
    constexpr double step = 0.001;
    float gap = 0.5f;
    Form form = {.title = "Parameters",
                 .rows = {SliderField("Distance", gap, 0, 1).Step(step).Typed(0, 1e6)}};
    if (!co_await Ask(form)) {
        co_return;
    }
    RunEdit(program, id, [=](Edit& edit) {
        return parts ? FlattenPartsOntoSecond(edit, gap)
                     : FlattenOntoSecond(edit, gap, keepsRelief);
    });
}

// The level is 1 when connected parts keep their shapes.
void Flatten(EditorProgram& program, const CommandCall& call) {
    AskForGap(program, call.id, call.level == 1, call.keys.shift);
}

constexpr unsigned ofPair = Needs::WorldObject | Needs::SecondObject | Needs::SingleSelection;

constexpr Command rows[] = {
    {40034, "Add Boolean", Needs::Nothing, Combine<VolumeBoolean::Add>, 0, "do boolean add"},
    {40035, "Sub Boolean", Needs::Nothing, Combine<VolumeBoolean::Sub>, 0, "do boolean sub"},
    {324, "Split/Cut Boolean", Needs::Nothing, Combine<VolumeBoolean::Split>, 0,
     "do boolean split"},
    {16242, "Cut Selected", Needs::Nothing, Combine<VolumeBoolean::CutSelected>, 0,
     "do selected cut"},
    {16358, "Add Boolean", Needs::Nothing, Combine<VolumeBoolean::Add>, 1, "do boolean add"},
    {16359, "Sub Boolean", Needs::Nothing, Combine<VolumeBoolean::Sub>, 1, "do boolean sub"},
    {16360, "Split/Cut Boolean", Needs::Nothing, Combine<VolumeBoolean::Split>, 1,
     "do boolean split"},
    {16361, "Cut Selected", Needs::Nothing, Combine<VolumeBoolean::CutSelected>, 1,
     "do selected cut"},
    {15806, "Fusion Merge", Needs::Nothing, Fuse, 0, "do melt merge"},
    {629, "Flatten", ofPair | Needs::NoModule | Does::ChangeObjects, Flatten, 0, "flatten"},
    {16450, "Flatten Impostors", ofPair, Flatten, 1},
    {15816, "Substract Diff", ofPair, BakeReliefDifference},

    {15400, "Cutting /XZ Vertical Planes", Needs::WorldObject | Needs::SingleSelection, CutTiles},
};

} // namespace

std::span<const Command> VolumeCommands() {
    return rows;
}
