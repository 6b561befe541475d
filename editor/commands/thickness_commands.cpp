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
    {16255, "Thickness /x", oneObject | Needs::NoModule, ThickenAlong<false>, 0, "thickness"},
    {16256, "Thickness /y", oneObject | Needs::NoModule, ThickenAlong<false>, 1, "thickness"},
    {16257, "Thickness /z", oneObject | Needs::NoModule, ThickenAlong<false>, 2, "thickness"},
    {16258, "Thickness Border /x", oneObject | Needs::NoModule, ThickenAlong<true>, 0,
     "thickness border"},
    {16259, "Thickness Border /y", oneObject | Needs::NoModule, ThickenAlong<true>, 1,
     "thickness border"},
    {16260, "Thickness Border /z", oneObject | Needs::NoModule, ThickenAlong<true>, 2,
     "thickness border"},
    {16261, "Complete Thickness /x", oneObject | Needs::NoModule, Complete, 0,
     "thickness complete"},
    {16262, "Complete Thickness /y", oneObject | Needs::NoModule, Complete, 1,
     "thickness complete"},
    {16263, "Complete Thickness /z", oneObject | Needs::NoModule, Complete, 2,
     "thickness complete"},

    {15843, "Flatten Edges", oneObject | Needs::NoModule, Flatten, 100, "flatten edges"},
    {16485, "Flatten Edges (half)", oneObject, Flatten, 50},
    {16486, "Flatten Edges (quart)", oneObject, Flatten, 25},
    {16009, "Flatten Edges Average", oneObject | Needs::NoModule, FlattenToMiddle, 0,
     "flatten edges"},
    {15844, "Flatten Edges Oriented", oneObject | Needs::NoModule, FlattenOriented, 0,
     "flatten edges"},
    {16016, "Make Edges Raccordable", oneObject | Needs::NoModule, MakeBordersRaccordable, 0,
     "raccordable"},

    {16069, "Delete Unseen Vertical Upper", oneObject | Needs::NoModule, DeleteUnseenFrom<0, 0>, 0,
     "vertical upper unseen"},
    {16070, "Delete Unseen /x Negative", oneObject | Needs::NoModule, DeleteUnseenFrom<0, -90>, 1,
     "delete unseen"},
    {16071, "Delete Unseen /x Positive", oneObject | Needs::NoModule, DeleteUnseenFrom<0, 90>, 2,
     "delete unseen"},
    {16072, "Delete Unseen /y Negative", oneObject | Needs::NoModule, DeleteUnseenFrom<0, 0>, 3,
     "delete unseen"},
    {16073, "Delete Unseen /y Positive", oneObject | Needs::NoModule, DeleteUnseenFrom<180, 0>, 4,
     "delete unseen"},
    {16074, "Delete Unseen /z Negative", oneObject | Needs::NoModule, DeleteUnseenFrom<90, 0>, 5,
     "delete unseen"},
    {16075, "Delete Unseen /z Positive", oneObject | Needs::NoModule, DeleteUnseenFrom<-90, 0>, 6,
     "delete unseen"},
    {16077, "Delete Unseen 360 Interior", oneObject | Needs::NoModule, DeleteUnseen360, 0,
     "unseen 360 interior"},
    {16078, "Delete Unseen 360 Exterior", oneObject | Needs::NoModule, DeleteUnseen360, 1,
     "unseen 360 exterior"},
    {16215, "Delete Unseen / View", oneObject | Needs::NoModule, DeleteUnseenInView, 0,
     "view upper unseen"},
    {16244, "Delete Unseen / Around", oneObject | Needs::NoModule, DeleteUnseenAround, 0,
     "around upper unseen"},
    {15718, "Get Relative Exterior of Object", oneObject, Selects<GetRelativeExterior>},

    {15691, "Randomize Vertices /2", Needs::Object | Needs::NoModule, Randomize, 1, "randomize"},
    {15688, "Randomize Vertices", Needs::Object | Needs::NoModule, Randomize, 2, "randomize"},
    {15689, "Randomize Vertices x2", Needs::Object | Needs::NoModule, Randomize, 4, "randomize"},
    {15690, "Randomize Vertices x4", Needs::Object | Needs::NoModule, Randomize, 8, "randomize"},
    {57286, "Generate Unit Remeshing", oneObject | Needs::NoModule, NormalizeObject, 0,
     "normalize"},
    {614, "PACK pre-Processing", Needs::NoModule, PackPositions, 0, "prepare for packing"},
};

} // namespace

std::span<const Command> ThicknessCommands() {
    return rows;
}
