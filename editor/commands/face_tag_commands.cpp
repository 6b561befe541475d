// The popup "Set Tags" of the face operations, which selects faces of the current object by rules.

#include "editor/commands/selecting.h"
#include "editor/dialog_kit/form.h"
#include "editor/dialogs/object_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "editor/tools/mapping_marks.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/meshes/face_selections.h"
#include "engine/edit/meshes/face_tagging.h"
#include "engine/image/texture_slots.h"
#include "engine/modeller/selecting/face_groups.h"

namespace {

Outcome Alpha(Edit& edit, const CommandCall& call) {
    return SetTagAlpha(edit,
                       {.shift = call.keys.shift, .control = call.keys.ctrl, .fromMenu = true});
}

Outcome FullAlpha(Edit& edit, const CommandCall&) {
    return SetTagFullAlpha(edit);
}

Outcome Random(Edit& edit, const CommandCall& call) {
    return SetTagRandom(
        edit, {.divisor = call.level, .seed = NextRandom(edit.bench.random), .fromMenu = true});
}

Outcome NormalRadius(Edit& edit, const CommandCall&) {
    return SetTagNormalRadius(edit, true);
}

Outcome Volume(Edit& edit, const CommandCall& call) {
    return SetTagVolume(edit, call.level == 1);
}

Outcome Invert(Edit& edit, const CommandCall&) {
    return InvertFaceTags(edit);
}

Outcome Doublons(Edit& edit, const CommandCall&) {
    return TagDoublons(edit);
}

Outcome DoublonsAlpha(Edit& edit, const CommandCall& call) {
    return TagDuplicateFaces(edit, {.reversed = call.keys.shift, .onlyTransparent = true});
}

Outcome DoublonsUpDown(Edit& edit, const CommandCall&) {
    return TagDuplicateFaces(edit, {.reversed = true});
}

Outcome ClosingMapping(Edit& edit) {
    return ChangeMeshes(edit, CurrentTarget(edit.scene), CloseTagsByMapping);
}

// The level is the axis, and 3 more for the lower side.
template <SideMeasure measure>
Outcome Side(Edit& edit, const CommandCall& call) {
    return SelectBySide(edit, {.measure = measure,
                               .axis = call.level % 3,
                               .positive = call.level < 3,
                               .wholeFaces = measure == SideMeasure::Position,
                               .shift = call.keys.shift});
}

DialogFlow AskForTexture(EditorProgram& program, int id) {
    int texture = 0;
    Form form = {
        .title = "Select Faces from Texture",
        .rows = {WholeField("Texture number :", texture).Range(0, textureSlotCount - 1).Focused()},
        .buttons = {"Get"}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [texture](Edit& edit) { return SetTagTexture(edit, texture, true); });
    }
}

void FromTexture(EditorProgram& program, const CommandCall& call) {
    AskForTexture(program, call.id);
}

DialogFlow AskForLength(EditorProgram& program, int id) {
    if (const std::optional<float> length = co_await AskForValue("Choose Length !")) {
        RunEdit(program, id, [length](Edit& edit) {
            return SelectParts(edit, [=](Edit& run) { return SetTagUnderLength(run, *length); });
        });
    }
}

void UnderLength(EditorProgram& program, const CommandCall& call) {
    AskForLength(program, call.id);
}

void TagInMap(EditorProgram& program, const CommandCall&) {
    ToggleMappingMarks(program);
}

constexpr unsigned ofOne = Needs::Object | Needs::SingleSelection;

constexpr Command rows[] = {
    {46015, "Set Tag Texture", Needs::Object | Needs::NoModule, FromTexture},
    {57211, "Set Tag Alpha", ofOne | Needs::Textures | Needs::NoModule, SelectsForClicks<Alpha>},
    {15774, "Set Tag Full Alpha", Needs::Object | Needs::Textures, SelectsForClicks<FullAlpha>},
    {57220, "Set Tag 1/5", ofOne | Needs::NoModule, SelectsForClicks<Random>, 5},
    {57221, "Set Tag 1/10", ofOne | Needs::NoModule, SelectsForClicks<Random>, 10},
    {16466, "Set Tag 1/25", ofOne, SelectsForClicks<Random>, 25},
    {57276, "Set Tag Normal Radius", ofOne | Needs::NoModule | Does::ChangeObjects,
     SelectsForClicks<NormalRadius>},
    {15859, "Set Tag Mapping Coord.", ofOne | Needs::OwnMesh, TagInMap},
    {16038, "Set Tag Under Length", ofOne, UnderLength},
    {16232, "Set Tag Volum Interior", ofOne, SelectsForClicks<Volume>, 0},
    {16233, "Set Tag Volum Exterior", ofOne, SelectsForClicks<Volume>, 1},
    {57212, "Invert Tags", ofOne | Needs::NoModule, SelectsForClicks<Invert>},
    {16228, "Reset Tags", Needs::Object, Selects<ResetFaceTags>},

    {16487, "Precalculate Depth Selection", ofOne, PrecalculateTagDepth},
    {16488, "Set Tag Depth Selection", ofOne, Selects<TagByDepth>},
    {16240, "Set Tag Closing Mapping Coord.", Needs::Object, Selects<ClosingMapping>},

    {16007, "Set Tag Doublons", ofOne, SelectsForClicks<Doublons>},
    {16008, "Set Tag Doublons Alpha", ofOne | Needs::Textures, SelectsForClicks<DoublonsAlpha>},
    {16362, "Set Tag Doublons Up/Down", ofOne, SelectsForClicks<DoublonsUpDown>},

    {15650, "Set Tag X Positive", Needs::Object, Side<SideMeasure::Position>, 0},
    {15651, "Set Tag Y Positive", Needs::Object, Side<SideMeasure::Position>, 1},
    {15652, "Set Tag Z Positive", Needs::Object, Side<SideMeasure::Position>, 2},
    {15653, "Set Tag X Negative", Needs::Object, Side<SideMeasure::Position>, 3},
    {15654, "Set Tag Y Negative", Needs::Object, Side<SideMeasure::Position>, 4},
    {15655, "Set Tag Z Negative", Needs::Object, Side<SideMeasure::Position>, 5},
    {15676, "Set Tag NX Positive", Needs::Object, Side<SideMeasure::Normal>, 0},
    {15678, "Set Tag NY Positive", Needs::Object, Side<SideMeasure::Normal>, 1},
    {15680, "Set Tag NZ Positive", Needs::Object, Side<SideMeasure::Normal>, 2},
    {15677, "Set Tag NX Negative", Needs::Object, Side<SideMeasure::Normal>, 3},
    {15679, "Set Tag NY Negative", Needs::Object, Side<SideMeasure::Normal>, 4},
    {15681, "Set Tag NZ Negative", Needs::Object, Side<SideMeasure::Normal>, 5},
    {15646, "Set Tag U Less Half", Needs::Object, Side<SideMeasure::Map>, 3},
    {15647, "Set Tag U More Half", Needs::Object, Side<SideMeasure::Map>, 0},
    {15648, "Set Tag V Less Half", Needs::Object, Side<SideMeasure::Map>, 4},
    {15649, "Set Tag V More Half", Needs::Object, Side<SideMeasure::Map>, 1},
    {16446, "Set Tag Mapping Close", Needs::Object, Selects<SelectStretchedMapping>},
    {16451, "Set Tag Same Normals", Needs::Object, Selects<TagSameNormals>},
};

} // namespace

std::span<const Command> FaceTagCommands() {
    return rows;
}
