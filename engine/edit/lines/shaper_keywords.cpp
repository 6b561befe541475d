// Keywords of the shape path.

#include "engine/edit/core/workbench.h"
#include "engine/edit/lines/keyword.h"
#include "engine/edit/meshes/shape_warps.h"
#include "platform/basics/joined_text.h"

namespace {

constexpr size_t maximumShapePoints = 8192;

Outcome BackUpShape(Edit& edit) {
    edit.bench.shapeBackup = edit.bench.shapePath;
    return Done();
}

void SetShape(Workbench& bench, std::vector<Vec3> points) {
    bench.shapePath = std::move(points);
    bench.shapePathSelection.assign(bench.shapePath.size(), 0);
}

Outcome ResetShape(Edit& edit) {
    SetShape(edit.bench, {});
    return Done();
}

Outcome RestoreShape(Edit& edit) {
    SetShape(edit.bench, edit.bench.shapeBackup);
    return Done();
}

Outcome AddShapePoint(Edit& edit, const KeywordCall& call) {
    if (edit.bench.shapePath.size() >= maximumShapePoints) {
        return Refused(Joined("The shape path already has ", maximumShapePoints, " points."));
    }
    edit.bench.shapePath.push_back(call.Point(0));
    edit.bench.shapePathSelection.resize(edit.bench.shapePath.size());
    return Done();
}

Outcome Warp(Edit& edit, const KeywordCall& call) {
    const std::string_view word = call.Word(0);
    const char axis = word.empty() ? 'X' : word.front();
    return WarpWithShaper(edit, axis == 'Z' ? 2 : axis == 'Y' ? 1 : 0);
}

constexpr Keyword rows[] = {
    {"BACKUPSHAPE", BackUpShape},
    {"RESETSHAPE", ResetShape},
    {"RESTORESHAPE", RestoreShape},
    {"SHAPE", AddShapePoint},
    {"WARP", Warp},
};

} // namespace

std::span<const Keyword> ShaperKeywords() {
    return rows;
}
