#include "editor/tools/free_rotation.h"

#include <utility>

#include "editor/history/gestures.h"
#include "editor/history/run_edit.h"
#include "engine/animation/keyframe_track.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

// A tab's share.
struct FreeRotation {
    int gesture = 0;            // 0: the next frame begins it
    int mouseX = 0, mouseY = 0; // where it began
    Vec2 way;                   // of the pointer from there, as the object is turned
};

void Turn(MousePass& pass, ObjectRef object, FreeRotation& rotation) {
    constexpr float degreesOfPixel = 0.25f;
    const EditorInput& input = pass.program.input;
    const Vec2 way = {static_cast<float>(input.mouseX - rotation.mouseX),
                      static_cast<float>(input.mouseY - rotation.mouseY)};
    if (way == std::exchange(rotation.way, way)) {
        return;
    }
    ReturnToPress(pass.program);
    if (way != Vec2()) {
        ObjectPlace place = PlaceOf(ObjectOf(pass.scene, object));
        place.rotation += Vec3{way.x, way.y, 0} * degreesOfPixel;
        Edit edit = CurrentEdit(pass.program);
        PlaceObjects(edit, {{object, place}});
    }
    CurrentEditor(pass.program).animationPlayState = animationKeysMoved;
}

} // namespace

void StartFreeRotation(EditorProgram& program) {
    CurrentEditor(program).shares.Get<FreeRotation>() = {};
    CurrentEditor(program).modes.freeRotationMode = true;
}

bool IsFreeRotationOn(const MousePass& pass) {
    return pass.modes.freeRotationMode;
}

PassGoes RotateObjectWithMouse(MousePass& pass) {
    EditorProgram& program = pass.program;
    EditorInput& input = program.input;
    FreeRotation& rotation = CurrentEditor(program).shares.Get<FreeRotation>();
    const std::optional<ObjectRef> current = CurrentObject(pass.scene);
    if (rotation.gesture == 0 && current) {
        // The pointer comes from a menu: its way from there is no turn.
        rotation = {
            BeginGesture(program, CommandId::QuickTransformStep), input.mouseX, input.mouseY, {}};
    }
    const bool goesOn = GoesOn(program, rotation.gesture);
    if (goesOn) {
        Turn(pass, *current, rotation);
    }
    const bool isClicked = input.pressed[leftButton] || input.pressed[rightButton];
    if (isClicked) {
        input.pressed = input.released = input.mouseButtons = {};
        static_cast<ClickTracker&>(pass.mouse) = {};
    }
    if (!goesOn || isClicked) {
        EndGesture(program);
        rotation = {};
        pass.modes.freeRotationMode = false;
    }
    return PassGoes::NoFurther;
}
