// Keywords that move, turn and scale objects, their pivots and whole scenes.

#include <algorithm>

#include "engine/edit/core/workbench.h"
#include "engine/edit/lines/keyword.h"
#include "engine/edit/meshes/part_scattering.h"
#include "engine/edit/objects/corrections.h"
#include "engine/edit/objects/evening_out.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/objects/pivots.h"
#include "engine/edit/objects/positioning.h"
#include "engine/edit/objects/scene_scaling.h"
#include "engine/edit/objects/transforming.h"
#include "engine/scene/scene_record.h"

namespace {

TransformKeys KeysOf(const KeywordCall& call) {
    return {.shift = call.Has("SHIFT"),
            .ctrl = call.Has("CTRL"),
            .alt = call.Has("ALT"),
            .enter = call.Has("RETURN") || call.Has("++")};
}

// The level is twice the axis, and one more for the negative step.
template <StepKind kind>
Outcome Step(Edit& edit, const KeywordCall& call) {
    TransformKeys keys = KeysOf(call);
    keys.ctrl |= call.Has("FACES") && edit.scene.vertexSelectMode; // objects would leap
    return ApplyStep(edit, {.kind = kind,
                            .axis = call.level / 2,
                            .isPositive = call.level % 2 == 0,
                            .isCoarse = call.Has("SPACE") || call.Has("++"),
                            .keys = keys,
                            .length = call.Has("TIMES") ? call.Numbers().Float(0, 1) : 1});
}

Outcome Rotate(Edit& edit, const KeywordCall& call) {
    return RotateByAngle(edit, {call.level, call.Int(0), call.Has(menuWord), KeysOf(call)});
}

Outcome Scale(Edit& edit, const KeywordCall& call) {
    const float factor = call.Float(0, 1);
    return ScaleByFactors(edit, {{factor, factor, factor}, call.Has(menuWord), KeysOf(call)});
}

// The distance stays for the next lines.
Outcome MergeVertices(Edit& edit, const KeywordCall& call) {
    float& distance = edit.bench.shares.Get<MergeSettings>().mergeDistance;
    distance = call.Float(0, distance);
    return CollapseSmallFaces(edit);
}

Outcome Flip(Edit& edit, const KeywordCall& call) {
    const size_t axis = std::string_view("XYZ").find(call.Word(0).substr(0, 1));
    if (call.Word(0).empty() || axis == std::string_view::npos) {
        return Refused("FLIP needs an axis: X, Y or Z.");
    }
    return FlipObjects(edit, {static_cast<int>(axis), call.Has("SIDE"), !call.Has("SHIFT")});
}

Outcome AddToSelected(Edit& edit, const KeywordCall& call) {
    return AddSecondToCurrent(edit, call.Has(menuWord));
}

template <Pivot pivot>
Outcome OwnPivot(Edit& edit, const KeywordCall& call) {
    return SetPivots(edit, pivot, call.Has(menuWord));
}

template <Centre centre>
Outcome SamePivot(Edit& edit) {
    return SetSamePivot(edit, centre);
}

Outcome Recenter(Edit& edit, const KeywordCall& call) {
    return RecenterOnVertices(edit, call.level == 1);
}

Outcome MoveTo(Edit& edit, const KeywordCall& call) {
    return SetCoordinates(edit, call.Point(0), std::nullopt);
}

Outcome TurnTo(Edit& edit, const KeywordCall& call) {
    return SetCoordinates(edit, std::nullopt, call.Point(0));
}

Outcome Store(Edit& edit, const KeywordCall& call) {
    return StorePositions(edit, call.level);
}

Outcome Read(Edit& edit, const KeywordCall& call) {
    return ReadPositions(edit, call.level);
}

Outcome Flatten(Edit& edit, const KeywordCall& call) {
    return FlattenOntoSecond(edit, static_cast<float>(call.Int(0)) / 1000, call.Has("SHIFT"));
}

Outcome CloseAndMerge(Edit& edit) {
    return edit.scene.multiSelectMode ? NothingToDo() : SetToCalculated(edit);
}

Outcome Rename(Edit& edit, const KeywordCall& call) {
    return RenameBones(edit, call.Word(0), call.Word(1));
}

// Only the current object takes a plain number for a length.
Outcome Alter(Edit& edit, const KeywordCall& call) {
    constexpr std::pair<std::string_view, float> amounts[] = {
        {"OBJECT", 0.025f}, {"DIV", 0.01f}, {"MUL", 0.05f}};
    ScatterOptions options = {.scales = call.Word(0).starts_with("SCALE")};
    const std::string_view axis = call.Word(0).substr(options.scales ? 5 : 0);
    const size_t number = std::string_view("XYZ").find(axis);
    options.axis = axis.size() == 1 && number != axis.npos ? static_cast<int>(number) : -1;
    const auto* const named =
        std::ranges::find(amounts, call.Word(1), &std::pair<std::string_view, float>::first);
    options.isRelative = named != std::end(amounts) || edit.scene.multiSelectMode;
    options.amount = named != std::end(amounts)
                         ? named->second
                         : call.Float(1, edit.scene.multiSelectMode ? 1.0f : 0.0f);
    return ScatterObjects(edit, options);
}

Outcome ScaleScene(Edit& edit, const KeywordCall& call) {
    const KeywordCall numbers = call.Numbers(); // the first is the mean of the next three
    return FullSceneScaling(edit, {numbers.Point(1), numbers.Int(4) != 0, numbers.Int(5) != 0});
}

Outcome Displace(Edit& edit, const KeywordCall& call) {
    const KeywordCall numbers = call.Numbers();
    return DisplaceScene(edit, {numbers.Point(0), numbers.Int(3) == 1, numbers.Int(4) != 0});
}

Outcome ScaleMapping(Edit& edit, const KeywordCall& call) {
    return ScaleSceneMapping(edit, call.Float(0, 1));
}

constexpr Keyword rows[] = {
    {"TPOSX", Step<StepKind::Move>, 0, "SPACE"},
    {"TNEGX", Step<StepKind::Move>, 1, "SPACE"},
    {"TPOSY", Step<StepKind::Move>, 2, "SPACE"},
    {"TNEGY", Step<StepKind::Move>, 3, "SPACE"},
    {"TPOSZ", Step<StepKind::Move>, 4, "SPACE"},
    {"TNEGZ", Step<StepKind::Move>, 5, "SPACE"},
    {"RPOSX", Step<StepKind::Rotate>, 0, "SPACE"},
    {"RNEGX", Step<StepKind::Rotate>, 1, "SPACE"},
    {"RPOSY", Step<StepKind::Rotate>, 2, "SPACE"},
    {"RNEGY", Step<StepKind::Rotate>, 3, "SPACE"},
    {"RPOSZ", Step<StepKind::Rotate>, 4, "SPACE"},
    {"RNEGZ", Step<StepKind::Rotate>, 5, "SPACE"},
    {"SPOSX", Step<StepKind::Scale>, 0, "SPACE"},
    {"SNEGX", Step<StepKind::Scale>, 1, "SPACE"},
    {"SPOSY", Step<StepKind::Scale>, 2, "SPACE"},
    {"SNEGY", Step<StepKind::Scale>, 3, "SPACE"},
    {"SPOSZ", Step<StepKind::Scale>, 4, "SPACE"},
    {"SNEGZ", Step<StepKind::Scale>, 5, "SPACE"},
    {"ROT X", Rotate, 0, "DEGREES"},
    {"ROT Y", Rotate, 1, "DEGREES"},
    {"ROT Z", Rotate, 2, "DEGREES"},
    {"SET POS1", Store, 0},
    {"SET POS2", Store, 1},
    {"SET POS3", Store, 2},
    {"SET POS4", Store, 3},
    {"GET POS1", Read, 0},
    {"GET POS2", Read, 1},
    {"GET POS3", Read, 2},
    {"GET POS4", Read, 3},
    {"SCALE MUL", Scale},
    {"FLIP", Flip},
    {"MOVETO", MoveTo},
    {"EULERS", TurnTo},
    {"CLOSECLOSE", SnapToSecond},
    {"FLATTEN", Flatten},
    {"ADDTOSELECTED", AddToSelected},
    {"ALTER", Alter},
    {"SET TO CALC", SetToCalculated},
    {"CLOSE MERGE", CloseAndMerge},

    {"APPLY", OwnPivot<Pivot::Apply>},
    {"APPLY ROTATION", OwnPivot<Pivot::ApplyRotation>},
    {"APPLY ORIGIN", OwnPivot<Pivot::Origin>},
    {"GROUND", OwnPivot<Pivot::Ground>},
    {"TOP", OwnPivot<Pivot::Top>},
    {"CENTER", OwnPivot<Pivot::Center>},
    {"CENTERED", OwnPivot<Pivot::Center>}, // in old journals
    {"BOUNDING CENTER", OwnPivot<Pivot::Bound>},
    {"BOUNDING CENTER HORIZONTAL", OwnPivot<Pivot::BoundHorizontal>},
    {"CENTERSIMILI", SamePivot<Centre::Mean>},
    {"BOUNDCENTERSIMILI", SamePivot<Centre::Box>},
    {"RECENTERVERTICES", Recenter, 0},
    {"RECENTERVERTICESCLOSE", Recenter, 1},

    {"INVNORMALS", InvertNormals},
    {"SMOOTHNORMALS", SmoothNormals},
    {"BORDER SMOOTH", MakeBordersFitAverage},
    {"MERGEVERTICES", MergeVertices},
    {"RENAME NODE", Rename},

    {"FULLSCENESCALING", ScaleScene},
    {"SCENEDISPLACE", Displace},
    {"MAPPERFULLSCENESCALING", ScaleMapping},
};

} // namespace

std::span<const Keyword> TransformKeywords() {
    return rows;
}
