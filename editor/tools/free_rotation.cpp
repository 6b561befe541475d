#include "editor/tools/free_rotation.h"

#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "engine/animation/keyframe_track.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

bool IsFreeRotationOn(const MousePass& pass) {
    return pass.modes.freeRotationMode;
}

PassGoes RotateObjectWithMouse(MousePass& pass) {
    constexpr float degreesOfPixel = 0.25f;
    EditorProgram& program = pass.program;
    EditorInput& input = program.input;
    const std::optional<ObjectRef> current = CurrentObject(pass.scene);
    if (!IsUndoStepOpen(program)) {
        // The pointer comes from a menu: its way from there is no turn.
        RecordUndoStep(program, CommandId::QuickTransformStep);
    } else if (current) {
        ObjectPlace place = PlaceOf(ObjectOf(pass.scene, *current));
        place.rotation.x +=
            static_cast<float>(input.mouseX - pass.mouse.lastMouseX) * degreesOfPixel;
        place.rotation.y +=
            static_cast<float>(input.mouseY - pass.mouse.lastMouseY) * degreesOfPixel;
        Edit edit = CurrentEdit(pass.program);
        PlaceObjects(edit, {{*current, place}});
    }
    if (!current || input.pressed[leftButton] || input.pressed[rightButton]) {
        pass.modes.freeRotationMode = false;
        CurrentEditor(program).animationPlayState = animationKeysMoved;
        input.pressed = input.released = input.mouseButtons = {};
        static_cast<ClickTracker&>(pass.mouse) = {};
        CloseUndoStep(program);
    }
    return PassGoes::NoFurther;
}
