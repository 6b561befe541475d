// The popups "Basic Thickness", "Volum Thickness", "Flatten Edges" and "Delete Unseen", and other
// edits of a whole surface.

#include "editor/commands/selecting.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/remodelling/moved_vertices.h"
#include "engine/edit/remodelling/surface_edits.h"
#include "engine/edit/remodelling/thickening.h"
#include "engine/modeller/modelling/unseen_faces.h"

namespace {

// The level is in quarters of the shortest edge.
Outcome Thicken(Edit& edit, const CommandCall& call) {
    return AddThicknessToObject(edit, static_cast<float>(call.level) / 4);
}

template <bool atBorder>
Outcome ThickenAlong(Edit& edit, const CommandCall& call) {
    return ThickenAlongAxis(edit, {call.level, call.keys.shift, atBorder});
}

Outcome Complete(Edit& edit, const CommandCall& call) {
    return CompleteThicknessOf(edit, call.level, call.keys.shift);
}

// The level is the percentage of its way that the border goes.
Outcome Flatten(Edit& edit, const CommandCall& call) {
    constexpr int all = 100, half = 50;
    const char* const tip = call.level == all    ? "APPLY FLATTEN"
                            : call.level == half ? "APPLY FLATTEN HALF"
                                                 : "APPLY FLATTEN QUART";
    return FlattenBorder(
        edit, {.strict = call.keys.shift, .fraction = static_cast<float>(call.level) / all}, tip);
}

Outcome FlattenToMiddle(Edit& edit, const CommandCall& call) {
    return FlattenBorder(edit, {.fraction = call.keys.shift ? 1 / 3.0f : 1, .toMiddle = true},
                         "APPLY FLATTEN");
}

Outcome FlattenOriented(Edit& edit, const CommandCall& call) {
    return FlattenBorderOriented(edit, call.keys.shift);
}

template <int rx, int rz>
Outcome DeleteUnseenFrom(Edit& edit, const CommandCall& call) {
    constexpr const char* tips[] = {"VERTICAL UPPER UNSEEN", "UNSEEN X NEG", "UNSEEN X POS",
                                    "UNSEEN Y NEG",          "UNSEEN Y POS", "UNSEEN Z NEG",
                                    "UNSEEN Z POS"};
    return DeleteUnseen(edit, ViewsFromSide(rx, 0, rz), true, tips[call.level]);
}

Outcome DeleteUnseen360(Edit& edit, const CommandCall& call) {
    return DeleteUnseen(edit, ViewsFromEverywhere(), false,
                        call.level == 0 ? "UNSEEN INTERIOR" : "UNSEEN EXTERIOR");
}

Outcome DeleteUnseenAround(Edit& edit) {
    return DeleteUnseen(edit, ViewsFromAbove(), true, "AROUND UPPER UNSEEN");
}

// As the user sees the object now.
void DeleteUnseenInView(EditorProgram& program, const CommandCall& call) {
    const auto& camera = CurrentEditor(program).camera;
    Vec3 direction = camera.cameraTarget - camera.cameraEye;
    Vec3Normalize(direction);
    Mat4 towards, view;
    Mat4OrientYAlong(towards, {}, direction);
    Mat4Inverse(view, towards);
    RunEdit(program, call.id, [view](Edit& edit) {
        return DeleteUnseen(edit, ViewsAround(view), true, "VIEW UPPER UNSEEN");
    });
}

// The level is in halves.
Outcome Randomize(Edit& edit, const CommandCall& call) {
    return RandomizeObjects(edit, static_cast<float>(call.level) / 2);
}

constexpr unsigned oneObject = Needs::Object | Needs::SingleSelection;

constexpr Command rows[] = {
    {15885, "Add Thickness to Object /4", oneObject, Thicken, 1},
    {15884, "Add Thickness to Object /2", oneObject, Thicken, 2},
    {15886, "Add Thickness to Object", oneObject, Thicken, 4},
    {15887, "Add Thickness to Object x2", oneObject, Thicken, 8},
    {16255, "Thickness /x", oneObject, ThickenAlong<false>, 0},
    {16256, "Thickness /y", oneObject, ThickenAlong<false>, 1},
    {16257, "Thickness /z", oneObject, ThickenAlong<false>, 2},
    {16258, "Thickness Border /x", oneObject, ThickenAlong<true>, 0},
    {16259, "Thickness Border /y", oneObject, ThickenAlong<true>, 1},
    {16260, "Thickness Border /z", oneObject, ThickenAlong<true>, 2},
    {16261, "Complete Thickness /x", oneObject, Complete, 0},
    {16262, "Complete Thickness /y", oneObject, Complete, 1},
    {16263, "Complete Thickness /z", oneObject, Complete, 2},

    {15843, "Flatten Edges", oneObject, Flatten, 100},
    {16485, "Flatten Edges (half)", oneObject, Flatten, 50},
    {16486, "Flatten Edges (quart)", oneObject, Flatten, 25},
    {16009, "Flatten Edges Average", oneObject, FlattenToMiddle},
    {15844, "Flatten Edges Oriented", oneObject, FlattenOriented},
    {16016, "Make Edges Raccordable", oneObject, MakeBordersRaccordable},

    {16069, "Delete Unseen Vertical Upper", oneObject, DeleteUnseenFrom<0, 0>, 0},
    {16070, "Delete Unseen /x Negative", oneObject, DeleteUnseenFrom<0, -90>, 1},
    {16071, "Delete Unseen /x Positive", oneObject, DeleteUnseenFrom<0, 90>, 2},
    {16072, "Delete Unseen /y Negative", oneObject, DeleteUnseenFrom<0, 0>, 3},
    {16073, "Delete Unseen /y Positive", oneObject, DeleteUnseenFrom<180, 0>, 4},
    {16074, "Delete Unseen /z Negative", oneObject, DeleteUnseenFrom<90, 0>, 5},
    {16075, "Delete Unseen /z Positive", oneObject, DeleteUnseenFrom<-90, 0>, 6},
    {16077, "Delete Unseen 360 Interior", oneObject, DeleteUnseen360, 0},
    {16078, "Delete Unseen 360 Exterior", oneObject, DeleteUnseen360, 1},
    {16215, "Delete Unseen / View", oneObject, DeleteUnseenInView},
    {16244, "Delete Unseen / Around", oneObject, DeleteUnseenAround},
    {15718, "Get Relative Exterior of Object", oneObject, Selects<GetRelativeExterior>},

    {15691, "Randomize Vertices /2", Needs::Object, Randomize, 1},
    {15688, "Randomize Vertices", Needs::Object, Randomize, 2},
    {15689, "Randomize Vertices x2", Needs::Object, Randomize, 4},
    {15690, "Randomize Vertices x4", Needs::Object, Randomize, 8},
    {57286, "Generate Unit Remeshing", oneObject, NormalizeObject},
    {614, "PACK pre-Processing", Needs::Nothing, PackPositions},
};

} // namespace

std::span<const Command> SurfaceCommands() {
    return rows;
}
