// Keywords that give objects new surfaces, and map them from other objects.

#include "engine/edit/lines/keyword.h"
#include "engine/edit/remodelling/surface_remeshing.h"

namespace {

template <RemeshLook look>
Outcome Remodelize(Edit& edit, const KeywordCall& call) {
    return RemodelizeByDelaunay(edit,
                                {.cells = call.Int(0, DelaunayOptions().cells), .look = look});
}

constexpr Keyword rows[] = {
    {"DELAUNAY", Remodelize<RemeshLook::Plain>},
    {"DELAUNAY REMAP", Remodelize<RemeshLook::Remapped>},
    {"DELAUNAY COLOR", Remodelize<RemeshLook::Coloured>},
    {"MAPPING APPROX", MapFromSecondObject}, // the number was the fineness of a search grid
    {"RETEXTURING", ComposeTexture},
    {"TOPOLOGIZE", Topologize},
};

} // namespace

std::span<const Keyword> DelaunayKeywords() {
    return rows;
}
