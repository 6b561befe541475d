#include "editor/history/gestures.h"

#include <array>

#include "editor/history/beside_scene.h"
#include "editor/history/paint_strokes.h"
#include "editor/history/undo_history.h"
#include "editor/state/editor_program.h"
#include "engine/scene/scene_record.h"

namespace {

// A tab's share: the last one.
struct Gesture {
    int number = 0; // that of its undo step
    std::array<int, 3> selection = {};
    BesideScene before = {};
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
    GestureOf(program) = {OpenUndoStepNumber(program), SelectionOf(CurrentScene(program)),
                          TakeBesideScene(program)};
    GestureOf(program).before.focusOffset.reset(); // the user may look around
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
        PutBack(program, {.animation = GestureOf(program).before.animation});
    }
    return isKept;
}

bool CancelGesture(EditorProgram& program) {
    if (IsOpen(program)) {
        RevokeUndoStep(program);
        PutBack(program, GestureOf(program).before);
        return true;
    }
    return program.input.mouseButtons[leftButton] && CancelStroke(program);
}
