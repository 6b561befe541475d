// Commands that turn shapes towards the axes, bend and smooth them, and fit them to tiles and
// boxes.

#include "editor/commands/command.h"
#include "editor/dialogs/lighting_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/remodelling/moved_vertices.h"
#include "engine/edit/remodelling/orienting_objects.h"
#include "engine/edit/remodelling/reducing_objects.h"
#include "engine/edit/remodelling/shape_fitting.h"
#include "engine/edit/remodelling/tesselations.h"
#include "engine/scene/scene_record.h"

namespace {

Outcome OrientGroups(Edit& edit) {
    return OrientGroupsInside(edit, true);
}

void OrientAsSeen(EditorProgram& program, const CommandCall& call) {
    const auto& camera = CurrentEditor(program).camera;
    const Vec3 direction = camera.cameraTarget - camera.cameraEye;
    RunEdit(program, call.id, [direction](Edit& edit) { return OrientToView(edit, direction); });
}

template <TileFit fit>
Outcome FitBorders(Edit& edit) {
    return FitTileBorders(edit, fit);
}

// The level is the angle.
Outcome Warp(Edit& edit, const CommandCall& call) {
    return WarpAroundCylinder(edit, {static_cast<float>(call.level), call.keys.shift});
}

Outcome ReplaceByBox(Edit& edit, const CommandCall& call) {
    return ReplaceFacesByBox(edit, call.level == 1);
}

Outcome PreviewNurbs(Edit& edit, const CommandCall& call) {
    return ToggleNurbsPreview(edit, call.level == 1);
}

// The level is how many of a thousand points stay.
Outcome ThinCloud(Edit& edit, const CommandCall& call) {
    return ReduceCloud(edit, static_cast<float>(call.level) / 1000);
}

// With a picture the faces stay flat, and what is bright comes towards the viewer.
DialogFlow AskAndRound(EditorProgram& program, int id) {
    constexpr float amountPerStep = 0.01f, strengthPerStep = 0.025f;
    const std::optional<ScalingParameters> parameters = co_await AskForScaling(program);
    if (!parameters) {
        co_return;
    }
    RunEdit(program, id, [given = *parameters](Edit& edit) {
        if (given.heights.pixels.empty()) {
            return RoundOutward(edit, given.scale * amountPerStep);
        }
        const std::optional<ObjectRef> current = CurrentObject(edit.scene);
        const bool isInsideOut = current && IsStoredInsideOut(edit.scene, *current);
        const float strength = given.scale * (isInsideOut ? -strengthPerStep : strengthPerStep);
        return Then(edit, TesselateObjects(edit, {Tesselation::Round, 0}),
                    [given, strength](Edit& later, const Outcome&) {
                        return RaiseByPicture(later, given.heights, strength);
                    });
    });
}

void TesselateRounded(EditorProgram& program, const CommandCall& call) {
    AskAndRound(program, call.id);
}

constexpr unsigned ofOne = Needs::Object | Needs::SingleSelection;

constexpr Command rows[] = {
    {15842, "Back to Orientation Base", ofOne | Needs::OwnMesh | Needs::NoModule, StraightenToBox,
     0, "re-orientation"},
    {16241, "Back to Orientation Planar", ofOne | Needs::NoModule, BackToOrientationPlanar, 0,
     "re-orientation"},
    {16363, "Inside Orientation Vertical", ofOne | Needs::NoModule, OrientGroups, 0,
     "re-orientation"},
    {16505, "Back to Orientation View", ofOne | Needs::NoModule, OrientAsSeen, 0, "re-orientation"},
    {16506, "Mapping Depth Orientation", ofOne | Needs::NoModule, OrientToLeastOverlapView, 0,
     "re-orientation"},
    {16216, "Delete Unseen / Orientation", ofOne | Needs::NoModule, DeleteUnseenFromBoxSide, 0,
     "orientation upper unseen"},

    {16064, "Make Borders Fit", ofOne | Needs::NoModule, FitBorders<TileFit::MeanHeights>, 0,
     "borders fit"},
    {16328, "Make Borders Fit after Delaunay", ofOne | Needs::NoModule,
     FitBorders<TileFit::StraightBorder>, 0, "borders fit"},
    {16329, "Make Borders Fit without replace Edges", ofOne | Needs::NoModule,
     FitBorders<TileFit::KeptBorder>, 0, "borders fit"},

    {16381, "Cylindrical 90° (Up as the Normal)", ofOne | Needs::NoModule, Warp, 90, "cylindrical"},
    {16382, "Cylindrical 180° (Up as the Normal)", ofOne | Needs::NoModule, Warp, 180},
    {16383, "Cylindrical 360° (Up as the Normal)", ofOne | Needs::NoModule, Warp, 360},

    {40210, "Tesselate Round", ofOne | Needs::NoModule, TesselateRounded, 0, "tesselate round"},
    {57108, "Nurbs", Needs::WorldObject | Needs::SingleSelection | Needs::NoModule, PreviewNurbs,
     0},
    {57109, "Nurbs low", Needs::WorldObject | Needs::SingleSelection | Needs::NoModule,
     PreviewNurbs, 1},

    {16511, "Reduce 3/4", ofOne | Needs::NoModule, ThinCloud, 750, "point cloud reduce"},
    {16512, "Reduce 1/2", ofOne | Needs::NoModule, ThinCloud, 500, "point cloud reduce"},
    {16513, "Reduce 1/3", ofOne | Needs::NoModule, ThinCloud, 333, "point cloud reduce"},
    {16522, "Reduce 1/5", ofOne | Needs::NoModule, ThinCloud, 200, "point cloud reduce"},
    {16545, "Reduce 1/10", ofOne, ThinCloud, 100},

    {16571, "Replace by Box", ofOne | Needs::NoModule, ReplaceByBox, 0, "pasta box"},
    {16572, "Replace by Oriented Box", ofOne | Needs::NoModule, ReplaceByBox, 1, "pasta box"},
};

} // namespace

std::span<const Command> OrientationCommands() {
    return rows;
}
