#include "editor/state/editor_camera.h"

#include <utility>

#include "editor/state/editor_program.h"
#include "engine/game/game_camera.h"
#include "engine/game/run_shares.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/shown_shapes.h"
#include "engine/session/game_host.h"

namespace {

Vec3 OffsetOfBall(SceneRecord& scene, ObjectRef object, const ShownBall& ball) {
    return ball.centre - StandingPosition(ObjectOf(scene, object));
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
    GlideZoom(CurrentScene(program), editor.camera.zoomSpeed, notches, input.frameStepFactor);
    UpdateFrameCamera(program);
    return editor.camera.zoomSpeed != 0;
}

void UpdateFrameCamera(EditorProgram& program) {
    Session& session = CurrentSession(program);
    SceneRecord& scene = CurrentScene(program);
    EditorCamera& camera = session.editor->camera;
    SessionShare<CameraFocus>(session).cameraFocusOffset = camera.cameraFocusOffset;
    UpdateSceneCamera(session, scene);
    camera.cameraEye = scene.camera;
    camera.cameraTarget = scene.target;
    camera.frameCameraMatrix = scene.viewMatrix;
}

float LookAtShown(EditorProgram& program, ObjectRef object) {
    SceneRecord& scene = CurrentScene(program);
    const ShownBall ball = BallAroundShown(scene, object);
    CurrentEditor(program).camera.cameraFocusOffset = OffsetOfBall(scene, object, ball);
    return ball.radius;
}

void LookAwayFromShown(EditorProgram& program, ObjectRef object) {
    SceneRecord& scene = CurrentScene(program);
    Vec3& offset = CurrentEditor(program).camera.cameraFocusOffset;
    if (offset != Vec3() && offset == OffsetOfBall(scene, object, BallAroundShown(scene, object))) {
        offset = {};
    }
}
