#include "editor/viewport/shape_path_drawing.h"

#include "editor/state/editor_program.h"
#include "editor/viewport/smooth_lines.h"
#include "engine/edit/core/workbench.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_record.h"

namespace {

bool IsHidden(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const EditorModes& modes = CurrentEditor(program).modes;
    return !CurrentEditor(program).viewOptions.guidesVisible || scene.superRender ||
           scene.faceSelectMode || scene.vertexSelectMode || scene.multiSelectMode ||
           modes.sculptMode || modes.sprayMode || modes.mapperEditMode || modes.faceCreationMode ||
           modes.brushingMode;
}

void AddDiamond(Lines& lines, const Vec3& middle, float reach, const LineStyle& style) {
    const Vec3 corners[] = {middle + Vec3{reach, 0, 0}, middle + Vec3{0, reach, 0},
                            middle - Vec3{reach, 0, 0}, middle - Vec3{0, reach, 0}};
    for (int i = 0; i < 4; i++) {
        lines.push_back({corners[i], corners[(i + 1) % 4], style});
    }
}

} // namespace

void DrawShapePath(EditorProgram& program) {
    constexpr Vec3 blue = {0, 0, 1}, cyan = {0, 1, 1}, red = {1, 0, 0};
    const float reach = 0.1f * CloseUpScale(CurrentScene(program));
    const Workbench& bench = *CurrentSession(program).workbench;
    if (IsHidden(program) || bench.shapePath.empty()) {
        return;
    }
    const bool isSelecting = CurrentEditor(program).modes.shapeSelectMode;
    Lines lines;
    for (size_t i = 0; i < bench.shapePath.size(); i++) {
        const Vec3& point = bench.shapePath[i];
        const bool isSelected =
            isSelecting && i < bench.shapePathSelection.size() && bench.shapePathSelection[i] != 0;
        AddDiamond(lines, point, reach, {.colour = i == 0 || isSelected ? red : blue});
        if (i > 0) {
            lines.push_back({bench.shapePath[i - 1], point, {.colour = isSelecting ? cyan : blue}});
        }
    }
    DrawSceneLines(program, lines);
}
