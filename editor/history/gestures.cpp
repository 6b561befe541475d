#include "editor/history/gestures.h"

#include <array>

#include "editor/history/paint_strokes.h"
#include "editor/history/undo_history.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/path_keys.h"
#include "engine/scene/scene_record.h"

namespace {

// A tab's share: the last one.
struct Gesture {
    int number = 0; // that of its undo step
    std::array<int, 3> selection = {};
    AnimationPlayState animation = animationStopped; // before it, as what follows
    std::vector<uint8_t> shapePoints;                // that were selected
    PathKeySelection pathKeys;
};

// A drag would go on with another object or lamp.
std::array<int, 3> SelectionOf(const SceneRecord& scene) {
    return {scene.selectedObjectIndex[0], scene.editTargetAdded ? 1 : 0, scene.selectedLightIndex};
}

Gesture& GestureOf(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<Gesture>();
}

bool IsOpen(EditorProgram& program) {
    const int number = GestureOf(program).number;
    return number != 0 && number == OpenUndoStepNumber(program);
}

} // namespace

int BeginGesture(EditorProgram& program, int undoStep) {
    if (!CanRecordUndoStep(program)) {
        return 0;
    }
    RecordUndoStep(program, undoStep);
    Workbench& bench = *CurrentSession(program).workbench;
    GestureOf(program) = {OpenUndoStepNumber(program), SelectionOf(CurrentScene(program)),
                          CurrentEditor(program).animationPlayState, bench.shapePathSelection,
                          bench.shares.Get<PathKeySelection>()};
    return GestureOf(program).number;
}

bool GoesOn(EditorProgram& program, int gesture) {
    if (gesture == 0 || gesture != GestureOf(program).number || !IsOpen(program) ||
        !CanRecordUndoStep(program)) {
        return false;
    }
    if (GestureOf(program).selection != SelectionOf(CurrentScene(program))) {
        EndGesture(program);
        return false;
    }
    return true;
}

void ReturnToPress(EditorProgram& program) {
    if (IsOpen(program)) {
        RestartUndoStep(program);
    }
}

bool EndGesture(EditorProgram& program) {
    if (!IsOpen(program)) {
        return false;
    }
    const bool isKept = CloseUndoStep(program);
    if (!isKept) {
        CurrentEditor(program).animationPlayState = GestureOf(program).animation;
    }
    return isKept;
}

bool CancelGesture(EditorProgram& program) {
    if (IsOpen(program)) {
        RevokeUndoStep(program);
        const Gesture& gesture = GestureOf(program);
        CurrentEditor(program).animationPlayState = gesture.animation;
        Workbench& bench = *CurrentSession(program).workbench;
        bench.shapePathSelection = gesture.shapePoints;
        bench.shares.Get<PathKeySelection>() = gesture.pathKeys;
        return true;
    }
    return program.input.mouseButtons[leftButton] && CancelStroke(program);
}
