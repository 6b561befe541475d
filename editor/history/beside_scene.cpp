#include "editor/history/beside_scene.h"

#include "editor/state/editor_program.h"
#include "engine/edit/core/workbench.h"

BesideScene TakeBesideScene(EditorProgram& program) {
    const EditorState& editor = CurrentEditor(program);
    const Workbench& bench = *CurrentSession(program).workbench;
    return {.shapePath = bench.shapePath,
            .selectedShapePoints = bench.shapePathSelection,
            .selectedPathKeys = bench.shares.Get<PathKeySelection>(),
            .focusOffset = editor.camera.cameraFocusOffset,
            .animation = editor.animationPlayState};
}

void PutBack(EditorProgram& program, const BesideScene& before, const BesideScene& left) {
    const auto put = [](auto& place, const auto& old, const auto& last) {
        if (old && old != last) {
            place = *old;
        }
    };
    EditorState& editor = CurrentEditor(program);
    Workbench& bench = *CurrentSession(program).workbench;
    put(bench.shapePath, before.shapePath, left.shapePath);
    put(bench.shapePathSelection, before.selectedShapePoints, left.selectedShapePoints);
    bench.shapePathSelection.resize(bench.shapePath.size());
    put(bench.shares.Get<PathKeySelection>(), before.selectedPathKeys, left.selectedPathKeys);
    put(editor.camera.cameraFocusOffset, before.focusOffset, left.focusOffset);
    put(editor.animationPlayState, before.animation, left.animation);
    if (before.bankTextures) {
        RenumberBanks(*bench.banks, *before.bankTextures);
    }
}
