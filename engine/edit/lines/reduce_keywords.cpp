// Keywords that rebuild meshes: finer, with fewer faces, welded, cleaned and extruded.

#include "engine/edit/lines/keyword.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/remodelling/cleaning_objects.h"
#include "engine/edit/remodelling/detail_levels.h"
#include "engine/edit/remodelling/moved_vertices.h"
#include "engine/edit/remodelling/reducing_objects.h"
#include "engine/edit/remodelling/separating.h"
#include "engine/edit/remodelling/surface_edits.h"
#include "engine/edit/remodelling/tesselations.h"
#include "engine/edit/remodelling/thickening.h"
#include "engine/edit/remodelling/welding_objects.h"
#include "engine/scene/scene_record.h"

namespace {

template <ReduceStep step>
Outcome Reduce(Edit& edit, const KeywordCall& call) {
    return ReduceObjects(edit, {step, call.Has(menuWord), call.Has("SHIFT")});
}

// The level is the percentage of faces.
Outcome CreateLevel(Edit& edit, const KeywordCall& call) {
    return edit.scene.multiSelectMode ? NothingToDo()
                                      : CreateDetailLevels(edit, {.percent = call.level});
}

template <Tesselation kind>
Outcome Divide(Edit& edit, const KeywordCall& call) {
    return TesselateObjects(edit, {.kind = kind,
                                   .amount = call.Float(0),
                                   .followsCurve = call.Has(followCurveWord),
                                   .allMarked = call.Has(menuWord) || call.level == 1});
}

Outcome Nurbs(Edit& edit, const KeywordCall& call) {
    return QuickNurbs(edit, {.simple = call.level == 1,
                             .followsCurve = call.Has(followCurveWord),
                             .fromMenu = call.Has(menuWord)});
}

template <Optimizing kind>
Outcome Optimize(Edit& edit, const KeywordCall& call) {
    return OptimizeObjects(edit, kind, call.Has(menuWord));
}

Outcome Bevel(Edit& edit, const KeywordCall& call) {
    return BevelObjects(edit, {call.Has("SHIFT"), call.Has(menuWord)});
}

template <Linearity kind>
Outcome Linearize(Edit& edit, const KeywordCall& call) {
    return LinearizeObjects(edit, {kind, call.Has(menuWord), call.Has("SHIFT"), call.Has("CTRL")});
}

Outcome Epurate(Edit& edit, const KeywordCall& call) {
    return EpurateObjects(edit, call.Int(0));
}

Outcome EliminateDegenerated(Edit& edit, const KeywordCall& call) {
    return EliminateDegeneratedFaces(edit, call.Has(menuWord));
}

Outcome Rebuild(Edit& edit, const KeywordCall& call) {
    return RebuildObject(edit, call.Has(menuWord));
}

Outcome Extrude(Edit& edit) {
    return ExtrudeSelectedFaces(edit, false);
}

Outcome CompleteBody(Edit& edit, const KeywordCall& call) {
    return CompleteThicknessOf(edit, call.level, !call.Has("PLAIN"));
}

Outcome Normalize(Edit& edit, const KeywordCall& call) {
    return call.Has("NEGATIVE") ? InvertRadii(edit) : NormalizeObject(edit);
}

// The level is in halves.
Outcome Randomize(Edit& edit, const KeywordCall& call) {
    return RandomizeObjects(edit, static_cast<float>(call.level) / 2);
}

constexpr Keyword rows[] = {
    {"REDUCE", Reduce<ReduceStep::Reduce>},
    {"REDUCE MORE", Reduce<ReduceStep::More>},
    {"REDUCE AGGRESSIVE", Reduce<ReduceStep::MoreAggressive>},
    {"REDUCE MORE AGGRESSIVE", Reduce<ReduceStep::MoreAggressive>},
    {"REDUCE EDGES", Reduce<ReduceStep::WithEdges>},
    {"REDUCE EDGES MORE", Reduce<ReduceStep::WithEdgesMore>},
    {"REDUCE MORE EDGES", Reduce<ReduceStep::WithEdgesMore>},
    {"LOD HALF", CreateLevel, 50},
    {"LOD QUARTER", CreateLevel, 20},
    {"LOD SIXTH", CreateLevel, 10},
    {"LOD DELETE", OnCurrent<DeleteDetailLevels>},
    {"LOD DELETEALL", DeleteAllDetailLevels},

    {"TESSELATE", Divide<Tesselation::Plain>},
    {"TESSELATE2X", Divide<Tesselation::Twice>},
    {"TESSELATELENGTH", Divide<Tesselation::LongEdges>, 1},
    {"TESSELATEROUND", Divide<Tesselation::Round>},
    {"RTPATCH", Divide<Tesselation::RtPatch>, 1},
    {"FACES TESSELATE", Divide<Tesselation::Plain>},
    {"NURBS", Nurbs, 0},
    {"NURBSLOW", Nurbs, 1},
    {"OPTIMIZE", Optimize<Optimizing::Optimize>},
    {"COPLANARS", Optimize<Optimizing::Coplanars>},
    {"BEVEL", Bevel},

    {"LINEAR", Linearize<Linearity::Linear>},
    {"LINEARAPPROX", Linearize<Linearity::Approx>},
    {"LINEARMESH", Linearize<Linearity::Mesh>},
    {"LINEARIZE", Linearize<Linearity::Large>},
    {"LINEARIZE MORE", Linearize<Linearity::Larger>},
    {"OEF", Epurate},
    {"DEGEN", EliminateDegenerated},
    {"CLEANNAN", CleanInvalidVerticesOfAll},
    {"REMESH", Rebuild},

    {"EXTRUSION", Extrude},
    {"EXTRUSION VERTICES", ExtrudeSelectedVertices},
    {"COMPLETE X", CompleteBody, 0},
    {"COMPLETE Y", CompleteBody, 1},
    {"COMPLETE Z", CompleteBody, 2},
    {"RANDOMIZE05", Randomize, 1},
    {"RANDOMIZE", Randomize, 2},
    {"RANDOMIZE2", Randomize, 4},
    {"RANDOMIZE4", Randomize, 8},
    {"RANDOMIZ4", Randomize, 8}, // in old journals
    {"NORMALIZE", Normalize},
    {"EXTRACT", OnCurrent<ExtractSelectedFaces>},
    {"DETACH", OnCurrent<DetachIntoWorld>},
    {"DETACH ADDED", DetachSelectedFaces},
    {"FACES DEL", OnCurrent<DeleteSelectedFaces>},
};

} // namespace

std::span<const Keyword> ReduceKeywords() {
    return rows;
}
