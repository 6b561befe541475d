// The popups "Tesselations", "Reduce" and "Manage L.O.D.", the welds of "Basics", and the cleaning
// functions.

#include "editor/commands/command.h"
#include "editor/dialogs/object_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/objects/positioning.h"
#include "engine/edit/remodelling/cleaning_objects.h"
#include "engine/edit/remodelling/detail_levels.h"
#include "engine/edit/remodelling/reducing_objects.h"
#include "engine/edit/remodelling/separating.h"
#include "engine/edit/remodelling/tesselations.h"
#include "engine/edit/remodelling/thickening.h"
#include "engine/edit/remodelling/welding_objects.h"

namespace {

template <ReduceStep step>
Outcome Reduce(Edit& edit, const CommandCall& call) {
    return ReduceObjects(edit, {step, true, call.keys.shift});
}

// The level is the percentage of faces.
template <bool keepsBorders>
Outcome CreateLevel(Edit& edit, const CommandCall& call) {
    return CreateDetailLevels(
        edit,
        {.percent = call.level, .keepsBorders = keepsBorders, .weldsNearMaps = call.keys.shift});
}

Outcome HalveLevel(Edit& edit, const CommandCall& call) {
    return CreateDetailLevels(
        edit,
        {.keepsBorders = call.level == 1, .fromActual = true, .weldsNearMaps = call.keys.shift});
}

Outcome LevelFromBank(Edit& edit, const CommandCall& call) {
    return SetDetailLevelFromBank(edit, call.level);
}

template <bool spareAlpha>
Outcome ReplaceByLevel(Edit& edit, const CommandCall& call) {
    return ReplaceByDetailLevels(edit, {call.level, spareAlpha});
}

Outcome DeleteAllLevels(Edit& edit) {
    return edit.scene.editTargetAdded ? DeleteAllDetailLevels(edit) : NothingToDo();
}

template <Tesselation kind>
Outcome Divide(Edit& edit) {
    return TesselateObjects(edit, {.kind = kind, .allMarked = true});
}

DialogFlow AskForLength(EditorProgram& program, int id) {
    if (const std::optional<float> length = co_await AskForValue("Choose Length !")) {
        RunEdit(program, id, [length](Edit& edit) {
            return TesselateObjects(edit, {Tesselation::LongEdges, *length, true});
        });
    }
}

void DivideLongEdges(EditorProgram& program, const CommandCall& call) {
    AskForLength(program, call.id);
}

template <bool simple>
Outcome Nurbs(Edit& edit) {
    return QuickNurbs(edit, {simple, true});
}

template <Optimizing kind>
Outcome Optimize(Edit& edit) {
    return OptimizeObjects(edit, kind, true);
}

Outcome Bevel(Edit& edit, const CommandCall& call) {
    return BevelObjects(edit, {call.keys.shift, true});
}

template <Linearity kind>
Outcome Linearize(Edit& edit, const CommandCall& call) {
    return LinearizeObjects(edit, {kind, true, call.keys.shift, call.keys.ctrl});
}

Outcome Epurate(Edit& edit, const CommandCall& call) {
    return EpurateObjects(edit, call.level);
}

Outcome EliminateDegenerated(Edit& edit) {
    return EliminateDegeneratedFaces(edit, true);
}

Outcome Rebuild(Edit& edit) {
    return RebuildObject(edit, true);
}

Outcome Extrude(Edit& edit) {
    return edit.scene.vertexSelectMode ? ExtrudeSelectedVertices(edit)
                                       : ExtrudeSelectedFaces(edit, true);
}

constexpr unsigned oneObject = Needs::Object | Needs::SingleSelection;

Outcome AddToSelected(Edit& edit) {
    return AddSecondToCurrent(edit, true);
}

constexpr Command rows[] = {
    {297, "Reduce", Needs::Object, Reduce<ReduceStep::Reduce>},
    {15729, "Reduce More", Needs::Object, Reduce<ReduceStep::More>},
    {15836, "Reduce More Aggressive", Needs::Object, Reduce<ReduceStep::MoreAggressive>},
    {16093, "Reduce with Edges", Needs::Object, Reduce<ReduceStep::WithEdges>},
    {16045, "Reduce with Edges More", Needs::Object, Reduce<ReduceStep::WithEdgesMore>},

    {15828, "Depth Half", Needs::AddedObject, CreateLevel<false>, 50},
    {16405, "Depth Third", Needs::AddedObject, CreateLevel<false>, 35},
    {15829, "Depth Fourth", Needs::AddedObject, CreateLevel<false>, 20},
    {16051, "Depth Sixth", Needs::AddedObject, CreateLevel<false>, 10},
    {16052, "Half from Actual", Needs::AddedObject, HalveLevel, 0},
    {16089, "Depth Half", Needs::AddedObject, CreateLevel<true>, 50},
    {16406, "Depth Third", Needs::AddedObject, CreateLevel<true>, 35},
    {16090, "Depth Fourth", Needs::AddedObject, CreateLevel<true>, 20},
    {16091, "Depth Sixth", Needs::AddedObject, CreateLevel<true>, 10},
    {16092, "Half from Actual", Needs::AddedObject, HalveLevel, 1},
    {15832, "From Bank 1", Needs::AddedObject | Needs::SingleSelection, LevelFromBank, 0},
    {15833, "From Bank 2", Needs::AddedObject | Needs::SingleSelection, LevelFromBank, 1},
    {15834, "From Bank 3", Needs::AddedObject | Needs::SingleSelection, LevelFromBank, 2},
    {15835, "From Bank 4", Needs::AddedObject | Needs::SingleSelection, LevelFromBank, 3},
    {15830, "Delete L.O.D.", Needs::AddedObject, DeleteDetailLevels},
    {16369, "Delete All Added with L.O.D.", Needs::Nothing, DeleteAllLevels},
    {16370, "Replace All Added with L.O.D.", Needs::Nothing, ReplaceByLevel<false>, 0},
    {16371, "Replace All with L.O.D. and Replace By Half", Needs::Nothing, ReplaceByLevel<false>,
     50},
    {16372, "Replace All with L.O.D. and Replace By Fourth", Needs::Nothing, ReplaceByLevel<false>,
     30},
    {16373, "Replace All with L.O.D. and Replace By Half (no alpha)", Needs::Nothing,
     ReplaceByLevel<true>, 50},
    {16374, "Replace All with L.O.D. and Replace By Fourth (no alpha)", Needs::Nothing,
     ReplaceByLevel<true>, 30},

    {40085, "Optimize", Needs::Object, Optimize<Optimizing::Optimize>},
    {16062, "Coplanars", Needs::Object, Optimize<Optimizing::Coplanars>},
    {40151, "Tesselate", Needs::Object, Divide<Tesselation::Plain>},
    {15861, "Tesselate 2x", Needs::Object, Divide<Tesselation::Twice>},
    {46010, "Tesselate Length", Needs::Object, DivideLongEdges},
    {704, "RTPatch", Needs::Object, Divide<Tesselation::RtPatch>},
    {57011, "Quick Nurbs", Needs::Object, Nurbs<false>},
    {57013, "Quick Nurbs Simple", Needs::Object, Nurbs<true>},
    {519, "Bevel", Needs::Object, Bevel},

    {40153, "Linear", Needs::Object, Linearize<Linearity::Linear>},
    {263, "Linear Approx", Needs::Object, Linearize<Linearity::Approx>},
    {265, "Linear Mesh", Needs::Object, Linearize<Linearity::Mesh>},
    {16297, "Linearize Approximate", Needs::Object, Linearize<Linearity::Large>},
    {16298, "Linearize Approximate More", Needs::Object, Linearize<Linearity::Larger>},
    {687, "Extract", oneObject, ExtractSelectedFaces},
    {264, "Detach", oneObject, DetachSelectedFaces},
    {285, "Add to selected", Needs::SecondObject, AddToSelected},
    {325, "Close", Needs::SecondObject, SnapToSecond},
    {305, "Rebuild", Needs::Object, Rebuild},

    {302, "(DEF) Degenerated Face Elimination", Needs::Object, EliminateDegenerated},
    {304, "(OEF) Normal", Needs::Object, Epurate, 7},
    {315, "(OEF) Large", Needs::Object, Epurate, 15},
    {316, "(OEF) Extra Large", Needs::Object, Epurate, 50},
    {57105, "(CLEAN) Buggy Faces for Degenerated", Needs::Object, CleanBuggyFacesOfSelection},
    {16043, "Remove Double Face Artefact Topology", oneObject, RemoveDegenerateFaceArtefacts},

    {608, "Extrude Faces", Needs::Object, Extrude},
    {15685, "Extrude Edges", Needs::Object, ExtrudeSelectedVertices},
};

} // namespace

std::span<const Command> RemodellingCommands() {
    return rows;
}
