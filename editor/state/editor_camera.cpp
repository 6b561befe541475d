#include "editor/state/editor_camera.h"

#include <utility>

#include "editor/state/editor_program.h"
#include "engine/edit/core/targets.h"
#include "engine/game/game_camera.h"
#include "engine/game/run_shares.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/shown_shapes.h"
#include "engine/session/game_host.h"

namespace {

// A tab's share: where "Fit Object" and its like have turned the view.
struct ChosenView {
    Vec3 focusOffset;
    ObjectId object = 0; // the current one at that time; 0: none
    Vec3 origin;         // where it stood
};

ObjectId IdOfCurrentObject(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    return object ? StateOf(scene, *object).id : 0;
}

Vec3 OriginOfCurrentObject(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    return object ? StandingPosition(ObjectOf(scene, *object)) : Vec3();
}

} // namespace

bool UpdateEditorCamera(EditorProgram& program) {
    EditorState& editor = CurrentEditor(program);
    const EditorModes& modes = editor.modes;
    EditorInput& input = program.input;
    const bool isOverWidgets = std::exchange(program.host->input.isOverWidgets, false);
    const bool isOverView = !isOverWidgets && input.cursorRegion == CursorRegion::Viewport &&
                            !modes.codeEditorOpen && !modes.textureGalleryShown &&
                            !modes.bankBrowserOpen;
    const float notches = isOverView ? std::exchange(input.wheelStep, 0.0f) : 0;
    SceneRecord& scene = CurrentScene(program);
    GlideZoom(scene, editor.camera.zoomSpeed, notches, input.frameStepFactor,
              NearestEye(CurrentSession(program), scene));
    UpdateFrameCamera(program);
    return editor.camera.zoomSpeed != 0;
}

void UpdateFrameCamera(EditorProgram& program) {
    Session& session = CurrentSession(program);
    SceneRecord& scene = CurrentScene(program);
    EditorCamera& camera = session.editor->camera;
    scene.cameraFocusOffset = camera.cameraFocusOffset;
    UpdateSceneCamera(session, scene);
    camera.cameraEye = scene.camera;
    camera.cameraTarget = scene.target;
    camera.frameCameraMatrix = scene.viewMatrix;
}

float LookAtShown(EditorProgram& program, ObjectRef object) {
    SceneRecord& scene = CurrentScene(program);
    const ShownBall ball = BallAroundShown(scene, object);
    LookBeside(program, ball.centre - StandingPosition(ObjectOf(scene, object)));
    return ball.radius;
}

void LookBeside(EditorProgram& program, const Vec3& offset) {
    EditorState& editor = CurrentEditor(program);
    editor.camera.cameraFocusOffset = offset;
    editor.shares.Get<ChosenView>() = {offset, IdOfCurrentObject(program),
                                       OriginOfCurrentObject(program)};
}

void LookAtNewCurrentObject(EditorProgram& program) {
    EditorState& editor = CurrentEditor(program);
    const ChosenView& chosen = editor.shares.Get<ChosenView>();
    if (chosen.object == IdOfCurrentObject(program) ||
        chosen.focusOffset != editor.camera.cameraFocusOffset) {
        return;
    }
    // Parts and copies have the origin of what they were made of, and are seen beside it, too.
    const bool staysThere = chosen.origin == OriginOfCurrentObject(program);
    LookBeside(program, staysThere ? chosen.focusOffset : Vec3());
}
