// What generates worlds: copies of the banks' or the current object, grass, fur, plants,
// landscapes.

#include "editor/commands/command.h"
#include "editor/dialogs/world_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/object_selection.h"
#include "engine/edit/objects/script_lines.h"
#include "engine/edit/shaping/bone_impostors.h"
#include "engine/edit/worlds/ground_sampling.h"
#include "engine/edit/worlds/object_generators.h"
#include "engine/edit/worlds/scattered_copies.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int currentObject = -1; // in the place of a bank's number

bool HasBankObject(EditorProgram& program, int bank) {
    return CurrentEdit(program).bench.banks->bankObjects[bank] != nullptr;
}

// The level is the bank.
template <DialogFlow (*dialog)(EditorProgram&, int id, int bank)>
void MakeCopies(EditorProgram& program, const CommandCall& call) {
    if (call.level == currentObject && !CurrentObject(CurrentScene(program))) {
        ShowMessageText(program, nothingToDoMessage);
    } else if (call.level != currentObject && !HasBankObject(program, call.level)) {
        ShowMessageText(program, noBankMessage);
    } else {
        CurrentEdit(program).bench.banks->bankChoice = call.level;
        dialog(program, call.id, call.level);
    }
}

bool HasGround(EditorProgram& program) {
    Edit edit = CurrentEdit(program);
    return FindGround(edit).has_value();
}

template <CopyStance stance>
void Scatter(EditorProgram& program, const CommandCall& call) {
    if (HasGround(program) && HasBankObject(program, call.level)) {
        ScatterDialog(program, call.id, call.level, stance);
    } else {
        ShowMessageText(program, nothingToDoMessage);
    }
}

template <DialogFlow (*dialog)(EditorProgram&, int id)>
void Cover(EditorProgram& program, const CommandCall& call) {
    if (HasGround(program)) {
        dialog(program, call.id);
    } else {
        ShowMessageText(program, nothingToDoMessage);
    }
}

template <DialogFlow (*dialog)(EditorProgram&, int id)>
void Open(EditorProgram& program, const CommandCall& call) {
    dialog(program, call.id);
}

Outcome Sample(Edit& edit, const CommandCall& call) {
    return PlaceSampledCopies(edit, call.level);
}

Outcome Overdose(Edit& edit, const CommandCall& call) {
    return GenerateQuickOverdose(edit, call.level);
}

// The level is the size of the picture.
Outcome StandInForFigure(Edit& edit, const CommandCall& call) {
    return CreateBonesStarImpostor(edit, {.size = call.level, .takesBonesSeen = call.keys.shift});
}

constexpr Command rows[] = {
    {680, "From Bank1", Needs::NoModule | Does::ChangeObjects, MakeCopies<GridDialog>, 0},
    {681, "From Bank2", Needs::NoModule | Does::ChangeObjects, MakeCopies<GridDialog>, 1},
    {682, "From Bank3", Needs::NoModule | Does::ChangeObjects, MakeCopies<GridDialog>, 2},
    {683, "From Bank4", Needs::NoModule | Does::ChangeObjects, MakeCopies<GridDialog>, 3},
    {16343, "From Selected", Needs::Nothing, MakeCopies<GridDialog>, currentObject},
    {534, "From Bank1", Needs::NoModule | Does::ChangeObjects, MakeCopies<ShapedDialog>, 0},
    {535, "From Bank2", Needs::NoModule | Does::ChangeObjects, MakeCopies<ShapedDialog>, 1},
    {536, "From Bank3", Needs::NoModule | Does::ChangeObjects, MakeCopies<ShapedDialog>, 2},
    {537, "From Bank4", Needs::NoModule | Does::ChangeObjects, MakeCopies<ShapedDialog>, 3},
    {16344, "From Selected", Needs::Nothing, MakeCopies<ShapedDialog>, currentObject},
    {15869, "From Bank1", Needs::Nothing, Sample, 0},
    {15870, "From Bank2", Needs::Nothing, Sample, 1},
    {15871, "From Bank3", Needs::Nothing, Sample, 2},
    {15872, "From Bank4", Needs::Nothing, Sample, 3},
    {16345, "From Selected", Needs::Nothing, Sample, currentObject},
    {692, "From Bank1", Needs::NoModule | Does::ChangeObjects, MakeCopies<FractalDialog>, 0},
    {693, "From Bank2", Needs::NoModule | Does::ChangeObjects, MakeCopies<FractalDialog>, 1},
    {694, "From Bank3", Needs::NoModule | Does::ChangeObjects, MakeCopies<FractalDialog>, 2},
    {695, "From Bank4", Needs::NoModule | Does::ChangeObjects, MakeCopies<FractalDialog>, 3},
    {16346, "From Selected", Needs::Nothing, MakeCopies<FractalDialog>, currentObject},
    {57101, "From Bank1", Needs::NoModule | Does::ChangeObjects, MakeCopies<PopulatedDialog>, 0},
    {57102, "From Bank2", Needs::NoModule | Does::ChangeObjects, MakeCopies<PopulatedDialog>, 1},
    {57103, "From Bank3", Needs::NoModule | Does::ChangeObjects, MakeCopies<PopulatedDialog>, 2},
    {57104, "From Bank4", Needs::NoModule | Does::ChangeObjects, MakeCopies<PopulatedDialog>, 3},
    {16347, "From Selected", Needs::Nothing, MakeCopies<PopulatedDialog>, currentObject},

    {57161, "From Bank1", Needs::NoModule | Does::ChangeObjects, Scatter<CopyStance::AlongGround>,
     0},
    {57162, "From Bank2", Needs::NoModule | Does::ChangeObjects, Scatter<CopyStance::AlongGround>,
     1},
    {57163, "From Bank3", Needs::NoModule | Does::ChangeObjects, Scatter<CopyStance::AlongGround>,
     2},
    {57164, "From Bank4", Needs::NoModule | Does::ChangeObjects, Scatter<CopyStance::AlongGround>,
     3},
    {15606, "From Bank1", Needs::Nothing, Scatter<CopyStance::Upright>, 0},
    {15607, "From Bank2", Needs::Nothing, Scatter<CopyStance::Upright>, 1},
    {15608, "From Bank3", Needs::Nothing, Scatter<CopyStance::Upright>, 2},
    {15609, "From Bank4", Needs::Nothing, Scatter<CopyStance::Upright>, 3},
    {15616, "From Bank1", Needs::Nothing, Scatter<CopyStance::Instances>, 0},
    {15617, "From Bank2", Needs::Nothing, Scatter<CopyStance::Instances>, 1},
    {15618, "From Bank3", Needs::Nothing, Scatter<CopyStance::Instances>, 2},
    {15619, "From Bank4", Needs::Nothing, Scatter<CopyStance::Instances>, 3},
    {15723, "From Bank1", Does::ChangeObjects, Overdose, 0},
    {15724, "From Bank2", Does::ChangeObjects, Overdose, 1},
    {15725, "From Bank3", Does::ChangeObjects, Overdose, 2},
    {15726, "From Bank4", Does::ChangeObjects, Overdose, 3},
    {57150, "Create Added Impostors", Needs::NoModule | Does::ChangeObjects, Cover<GrassDialog>, 0,
     "texture grass"},
    {57133, "Generate Oriented Fur", Needs::WorldObject | Needs::NoModule | Does::ChangeObjects,
     Cover<OrientedFurDialog>, 0, "fur object"},

    {16501, "Star Bones Impostor Texture (256)", Needs::Textures, StandInForFigure, 256},
    {16502, "Star Bones Impostor Texture (512)", Needs::Textures, StandInForFigure, 512},
    {16503, "Star Bones Impostor Texture (1024)", Needs::Textures, StandInForFigure, 1024},
    {16504, "Star Bones Impostor Texture (1536)", Needs::Textures, StandInForFigure, 1536},

    {40206, "Add", Needs::NoModule | Does::ChangeObjects, Open<PlantDialog>},
    {15615, "LandScape", Needs::SingleSelection, Open<LandscapeDialog>},

    {513, "Reset all Added scripts", Needs::AddedObject | Needs::NoModule, ResetObjectTexts},
    {15005, "Select Linked Impostors", Needs::AddedObject, SelectLinkedInstances},
};

} // namespace

std::span<const Command> WorldCommands() {
    return rows;
}
