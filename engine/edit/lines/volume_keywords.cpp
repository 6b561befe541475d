// Keywords that cut and join the volumes of objects.

#include "engine/edit/core/workbench.h"
#include "engine/edit/lines/keyword.h"
#include "engine/edit/meshes/mesh_cuts.h"
#include "engine/edit/meshes/volume_booleans.h"

namespace {

template <VolumeBoolean kind>
Outcome Combine(Edit& edit, const KeywordCall& call) {
    return BooleanOperation(edit, {.kind = kind,
                                   .fullCutting = call.Has("FULL") || edit.bench.fullBooleanOption,
                                   .exactTest = call.Has("EXACT")});
}

Outcome CutLocal(Edit& edit, const KeywordCall& call) {
    return CutLocally(edit, call.Has("TWICE"));
}

constexpr Keyword rows[] = {
    {"BOOLEAN ADD", Combine<VolumeBoolean::Add>}, {"BOOLEAN SUB", Combine<VolumeBoolean::Sub>},
    {"WAZABOOL", Combine<VolumeBoolean::Split>},  {"CUT LOCAL", CutLocal},
    {"REDONDANT", RemoveRedundantFaces},
};

} // namespace

std::span<const Keyword> VolumeKeywords() {
    return rows;
}
