#include "editor/viewport/viewport.h"

#include "editor/viewport/animation_paths.h"
#include "editor/viewport/face_overlays.h"
#include "editor/viewport/highlight_effects.h"
#include "editor/viewport/hovering.h"
#include "editor/viewport/metaball_preview.h"
#include "editor/viewport/object_label.h"
#include "editor/viewport/object_passes.h"
#include "editor/viewport/shape_path_drawing.h"
#include "editor/viewport/view_clones.h"
#include "editor/viewport/view_guides.h"
#include "editor/viewport/view_markers.h"
#include "editor/viewport/view_overlays.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/view_visibility.h"
#include "engine/animation/bone_pose.h"
#include "engine/edit/core/targets.h"
#include "engine/game/glow_pass.h"
#include "engine/game/run_shares.h"
#include "engine/game/scene_render.h"
#include "engine/game/script_callbacks.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/scene/scene_record.h"
#include "engine/session/game_run.h"

namespace {

// ---- Time

void AdvanceBonePreview(EditorProgram& program) {
    constexpr float keysInFrame = 0.1f;
    BonePreview& preview = ViewOf(program);
    SceneRecord& scene = CurrentScene(program);
    const int object = scene.selectedObjectIndex[0];
    const int first = preview.bonePreviewFirstKey, span = preview.bonePreviewLastKey - first;
    if (!preview.bonePreviewActive || span <= 0 || !IsWorldObject(scene, object) ||
        scene.worldSkeletons[object] == nullptr) {
        return;
    }
    const float time = std::fmod(preview.bonePreviewTime, static_cast<float>(span));
    const int key = static_cast<int>(time);
    InterpolateBonesKeys(*scene.worldSkeletons[object], first + key, first + (key + 1) % span,
                         time - static_cast<float>(key));
    preview.bonePreviewTime = time + keysInFrame * program.input.frameStepFactor;
    RequestFrame(program);
}

// The glow pulses once when the selection changes and then rests at its brightest, since a view
// that nobody touches draws no frames.
void AdvanceSelectionPulse(EditorProgram& program) {
    constexpr float brightest = rightAngleRadians, wholePulse = 4 * rightAngleRadians;
    const SceneRecord& scene = CurrentScene(program);
    float& angle = program.highlights->selectionPulseAngle;
    const ObjectRef current = {scene.editTargetAdded, scene.selectedObjectIndex[0]};
    if (std::exchange(ViewOf(program).pulsingObject, current) != current) {
        angle = brightest - wholePulse;
    }
    UpdateHighlightTints(*program.highlights, program.input.frameStepFactor,
                         program.settings.uiTheme);
    if (angle < brightest) {
        RequestFrame(program);
    } else {
        angle = brightest;
    }
}

void AdvanceView(EditorProgram& program) {
    ViewportState& view = ViewOf(program);
    const float step = program.input.frameStepFactor;
    view.markerPulsePhase = std::fmod(view.markerPulsePhase + step, 40 * rightAngleRadians);
    view.playProgress = std::fmod(view.playProgress + step, 100.0f);
    view.viewportPhase = std::fmod(view.viewportPhase + 0.05f * step, 2.0f);
    if (view.viewMessageTimer > 0) {
        view.viewMessageTimer -= step;
        RequestFrame(program);
    }
    AdvanceSelectionPulse(program);
    AdvanceBonePreview(program);
}

// ---- The scene

void DrawRenderedScene(EditorProgram& program, const SceneRender& render) {
    DrawScenePasses(CurrentSession(program), CurrentScene(program), render);
    ResetViewStates(program.device);
    if (CurrentEditor(program).viewOptions.detailsOverlay) {
        DrawWorldObjectEdges(program);
    }
}

void DrawEditedScene(EditorProgram& program, const SceneRender& render) {
    if (IsGameShown(program) && render.fullPass) { // such as its sky
        Session& session = CurrentSession(program);
        const DeviceScope scope(program.device);
        RunCallback(session, RunShare<DrawCallbacks>(session).preRenderFunction);
    }
    DrawObjectPasses(program);
    if (IsGameShown(program)) {
        DrawViewClones(program);
    }
    DrawSceneVegetation(CurrentSession(program), CurrentScene(program),
                        CurrentEditor(program).viewOptions.wireframeMode);
    ResetViewStates(program.device);
}

// Scripts that draw the scene into a texture see what the editor has switched, too.
void ShareViewOptions(EditorProgram& program) {
    const ViewOptions& options = CurrentEditor(program).viewOptions;
    ViewSwitches& switches = SessionShare<ViewSwitches>(CurrentSession(program));
    switches.showInteriorObjects = options.drawEmptyObjects;
    switches.showExteriorObjects = options.drawPlainObjects;
    switches.leaveOutObjects = [&options, isGame = IsGameShown(program)](SceneRecord& scene) {
        LeaveOutObjects(scene, options, isGame);
    };
    // Not all that scripts draw asks for it, and neither does the plain view.
    switches.leaveOutObjects(CurrentScene(program));
}

void DrawHelpers(EditorProgram& program, bool fullPass) {
    const EditorState& editor = CurrentEditor(program);
    const PlayOptions& inGames = CurrentSession(program).game->options;
    const bool isGame = IsGameShown(program);
    DrawNamedMarkers(program);
    if (editor.modes.mapperEditMode) {
        DrawFacesUnderCursor(program);
    }
    if (fullPass && editor.viewOptions.guidesVisible && !ViewOf(program).isCapturing &&
        (!isGame || inGames.showObjectInfo)) {
        DrawSelectionAxesAndBox(program);
    }
    if (!isGame) {
        DrawAnimationPaths(program);
        DrawShapePath(program);
    }
    if (!isGame || inGames.showLights) {
        DrawLightDisplays(program);
    }
}

// ---- Over the picture

void ShowObjectLabel(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    if (const std::optional<ObjectRef> object = CurrentObject(scene)) {
        HideStatusTip(program);
        ShowStatusText(program,
                       ObjectLabelText(scene, program.device, *object, ViewOf(program).hover));
    }
}

void DrawTexts(EditorProgram& program) {
    DrawPlayMarks(program);
    DrawViewMessages(program);
    if (std::exchange(ViewOf(program).infoTextRequest, false)) {
        ShowObjectLabel(program);
    }
}

} // namespace

void DrawViewport(EditorProgram& program, bool fullPass) {
    Session& session = CurrentSession(program);
    SceneRecord& scene = CurrentScene(program);
    const SceneRender render = {.fullPass = fullPass};
    const bool isMainView = fullPass && program.device.currentTargetId != glowSourceTarget;
    const ScopedValue glows(ViewOf(program).selectionGlowAllowed, isMainView);
    const ScopedValue plainView(session.drawing->plainViewTarget,
                                scene.superRender ? -1 : program.device.currentTargetId);
    if (isMainView) {
        AdvanceView(program);
    }
    ShareViewOptions(program);
    ResetViewStates(program.device);

    if (!RunShare<RenderSettings>(session).skipDraw) {
        BeginSceneRender(session, scene, render);
        if (isMainView) {
            UpdateHover(program);
        }
        if (scene.superRender) {
            DrawRenderedScene(program, render);
        } else {
            DrawEditedScene(program, render);
        }
        DrawHelpers(program, fullPass);
        FinishSceneRender(session, scene, render);
        ResetViewStates(program.device);
    }
    DrawMetaballPreview(program);
    if (!scene.superRender && !IsGameShown(program)) {
        DrawLinkDisplays(program);
    }
    if (isMainView && !ViewOf(program).isCapturing) {
        DrawTexts(program);
    }
}
