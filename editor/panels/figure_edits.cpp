#include "editor/panels/figure_edits.h"

#include "editor/history/run_edit.h"
#include "editor/panels/panel_parts.h"
#include "editor/viewport/view_state.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/skinned_vertices.h"

namespace {

int ValueOf(EditorProgram& program, std::string_view title, int id) {
    EditorPanel* panel = FindPanelByTitle(Panels(program), title);
    const PanelItem* item = panel != nullptr ? FindPanelItem(*panel, id) : nullptr;
    return item != nullptr ? item->value : 0;
}

} // namespace

BonePress ReadBonePress(EditorProgram& program, int level) {
    constexpr int angleSlider = 104, framesSlider = 107, amplitudeSlider = 109;
    const ViewportState& view = ViewOf(program);
    const auto isDown = [&](int key) { return Keys(program).keyStates[key] != 0; };
    return {.level = level,
            .node = view.selectedBoneId,
            .previousNode = view.previousBoneId,
            .temporaryNode = view.currentBoneId,
            .key = CurrentEditor(program).modes.bonesKey,
            .miniplay = {view.bonePreviewFirstKey, view.bonePreviewLastKey},
            .degrees = ValueOf(program, bonesAndPropsTitle, angleSlider),
            .frames = ValueOf(program, bonesAndPropsTitle, framesSlider),
            .tenths = ValueOf(program, bonesAndPropsTitle, amplitudeSlider),
            .space = isDown(Key::Space),
            .leftAlt = isDown(Key::LeftAlt),
            .leftCtrl = isDown(Key::LeftCtrl),
            .leftShift = isDown(Key::LeftShift),
            .rightShift = isDown(Key::RightShift)};
}

void ChangeFigure(EditorProgram& program, int level, FigureChange change) {
    const BonePress press = ReadBonePress(program, level);
    RunEdit(program, CommandId::PanelStep, [press, change](Edit& edit) {
        SceneRecord& scene = edit.scene;
        const std::optional<ObjectRef> object = CurrentObject(scene);
        if (!object || object->added || scene.multiSelectMode) {
            return Cancelled();
        }
        const FigureEdit figure = {edit,
                                   *object,
                                   MeshOf(scene, *object),
                                   scene.worldSkeletons[object->index],
                                   scene.worldStates[object->index].boneList,
                                   press};
        Outcome outcome = change(figure);
        if (const auto now = CurrentObject(scene); IsDone(outcome) && now && !now->added) {
            if (Skeleton* tree = scene.worldSkeletons[now->index].get()) {
                tree->poseCursor = -1;
            }
        }
        return outcome;
    });
}

void ShowNewTree(Object3D& mesh, Skeleton& tree) {
    tree.skinned = 1;
    tree.poseCursor = -1;
    FitBoneShapesToVertices(tree, ObjectPlacement(mesh), mesh, 1);
    mesh.changed = true;
}
