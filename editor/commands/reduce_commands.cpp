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
#include "engine/scene/scene_record.h"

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
    constexpr bool followsCurve = kind == Tesselation::RtPatch;
    return TesselateObjects(edit, {.kind = kind, .followsCurve = followsCurve, .allMarked = true});
}

DialogFlow AskForLength(EditorProgram& program, int id) {
    if (const std::optional<float> length = co_await AskForValue("Choose Length !")) {
        RunEdit(program, id, [length](Edit& edit) {
            return TesselateObjects(
                edit, {.kind = Tesselation::LongEdges, .amount = *length, .allMarked = true});
        });
    }
}

void DivideLongEdges(EditorProgram& program, const CommandCall& call) {
    AskForLength(program, call.id);
}

template <bool simple>
Outcome Nurbs(Edit& edit) {
    return QuickNurbs(edit, {.simple = simple, .followsCurve = true, .fromMenu = true});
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
    {297, "Reduce", Needs::Object | Needs::NoModule, Reduce<ReduceStep::Reduce>, 0,
     "reduce faces of mesh"},
    {15729, "Reduce More", Needs::Object | Needs::NoModule, Reduce<ReduceStep::More>, 0,
     "reduce faces of mesh"},
    {15836, "Reduce More Aggressive", Needs::Object | Needs::NoModule,
     Reduce<ReduceStep::MoreAggressive>, 0, "reduce faces of mesh"},
    {16093, "Reduce with Edges", Needs::Object | Needs::NoModule, Reduce<ReduceStep::WithEdges>, 0,
     "reduce with edges"},
    {16045, "Reduce with Edges More", Needs::Object | Needs::NoModule,
     Reduce<ReduceStep::WithEdgesMore>, 0, "reduce more with edges"},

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

    {40085, "Optimize", Needs::Object | Needs::NoModule, Optimize<Optimizing::Optimize>, 0,
     "topology optimize"},
    {16062, "Coplanars", Needs::Object | Needs::NoModule, Optimize<Optimizing::Coplanars>, 0,
     "coplanars"},
    {40151, "Tesselate", Needs::Object | Needs::NoModule, Divide<Tesselation::Plain>, 0,
     "tesselate"},
    {15861, "Tesselate 2x", Needs::Object | Needs::NoModule, Divide<Tesselation::Twice>, 0,
     "tesselate 2x"},
    {46010, "Tesselate Length", Needs::Object | Needs::NoModule, DivideLongEdges, 0,
     "tesselate length"},
    {704, "RTPatch", Needs::Object | Needs::NoModule, Divide<Tesselation::RtPatch>, 0, "rtpatch"},
    {57011, "Quick Nurbs", Needs::Object | Needs::NoModule, Nurbs<false>, 0, "nurbs"},
    {57013, "Quick Nurbs Simple", Needs::Object | Needs::NoModule, Nurbs<true>, 0, "nurbs low"},
    {519, "Bevel", Needs::Object | Needs::NoModule, Bevel, 0, "bevel"},

    {40153, "Linear", Needs::Object | Needs::NoModule, Linearize<Linearity::Linear>, 0,
     "linearize"},
    {263, "Linear Approx", Needs::Object | Needs::NoModule, Linearize<Linearity::Approx>},
    {265, "Linear Mesh", Needs::Object | Needs::NoModule, Linearize<Linearity::Mesh>},
    {16297, "Linearize Approximate", Needs::Object | Needs::NoModule, Linearize<Linearity::Large>},
    {16298, "Linearize Approximate More", Needs::Object | Needs::NoModule,
     Linearize<Linearity::Larger>},
    {687, "Extract", oneObject | Needs::NoModule | Does::ChangeObjects, ExtractSelectedFaces, 0,
     "extract"},
    {264, "Detach", oneObject | Needs::NoModule | Does::ChangeObjects, DetachSelectedFaces, 0,
     "detach faces"},
    {285, "Add to selected", Needs::SecondObject | Needs::NoModule, AddToSelected, 0,
     "add to selected"},
    {325, "Close", Needs::SecondObject | Needs::NoModule, SnapToSecond},
    {305, "Rebuild", Needs::Object | Needs::NoModule, Rebuild, 0, "topology mesh with mapping"},

    {302, "(DEF) Degenerated Face Elimination", Needs::Object | Needs::NoModule,
     EliminateDegenerated},
    {304, "(OEF) Normal", Needs::Object | Needs::NoModule, Epurate, 7},
    {315, "(OEF) Large", Needs::Object | Needs::NoModule, Epurate, 15},
    {316, "(OEF) Extra Large", Needs::Object | Needs::NoModule, Epurate, 50},
    {57105, "(CLEAN) Buggy Faces for Degenerated", Needs::Object | Needs::NoModule,
     CleanBuggyFacesOfSelection, 0, "buggy degen"},
    {16043, "Remove Double Face Artefact Topology", oneObject | Needs::NoModule,
     RemoveDegenerateFaceArtefacts, 0, "artefact degen"},

    {608, "Extrude Faces", Needs::Object | Needs::NoModule, Extrude, 0, "extrude faces"},
    {15685, "Extrude Edges", Needs::Object, ExtrudeSelectedVertices},
};

} // namespace

std::span<const Command> ReduceCommands() {
    return rows;
}
