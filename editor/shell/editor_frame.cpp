// Each function here is a list of steps, and whatever joins the frame is one line in one of them.
// A step does nothing where it has nothing to do, and calls RequestFrame while it moves.

#include "editor/shell/editor_frame.h"

#include <chrono>
#include <thread>
#include <utility>

#include "editor/code/script_editor.h"
#include "editor/code/shader_editor.h"
#include "editor/commands/command.h"
#include "editor/history/undo_history.h"
#include "editor/panel_kit/panel_column.h"
#include "editor/panels/editor_panels.h"
#include "editor/panels/floating_windows.h"
#include "editor/panels/public_parameters.h"
#include "editor/panels/texture_gallery.h"
#include "editor/panels/texture_strip.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/game_pointer.h"
#include "editor/projects/modules.h"
#include "editor/projects/movie_capture.h"
#include "editor/projects/project_opening.h"
#include "editor/projects/scene_baking.h"
#include "editor/projects/scene_tab_bar.h"
#include "editor/shell/bank_browser.h"
#include "editor/shell/context_menu.h"
#include "editor/shell/frame_labels.h"
#include "editor/shell/map_key_tools.h"
#include "editor/shell/selection_keys.h"
#include "editor/shell/shortcuts.h"
#include "editor/shell/vr_launch.h"
#include "editor/shell/window_input.h"
#include "editor/shell/window_layout.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_camera.h"
#include "editor/tools/command_line.h"
#include "editor/tools/face_building.h"
#include "editor/tools/gizmo.h"
#include "editor/tools/group_tabs.h"
#include "editor/tools/measuring.h"
#include "editor/tools/object_clicks.h"
#include "editor/tools/object_list.h"
#include "editor/tools/placing_tools.h"
#include "editor/tools/replicate_tools.h"
#include "editor/tools/stock_strips.h"
#include "editor/tools/vertex_probe.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_guides.h"
#include "editor/viewport/view_handles.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/viewport.h"
#include "engine/game/game_device.h"
#include "engine/game/glow_pass.h"
#include "engine/game/run_settings.h"
#include "engine/game/run_shares.h"
#include "engine/game/scene_render.h"
#include "engine/game/scene_services.h"
#include "engine/modeller/painting/spray_colours.h"
#include "engine/scene/drawing/daylight_glow.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/texture_details.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"

namespace {

void PrepareFlatDrawing(EditorProgram& program) {
    TakeScreenBack(program.device);
    SetFullViewport(program);
}

void Prepare3DDrawing(EditorProgram& program) {
    RenderDevice& device = program.device;
    SetRenderState(device, renderBlend, blendOff);
    SetRenderState(device, renderCull, cullBack);
    SetRenderState(device, renderDepth, depthOn);
    SetEditorView(program);
}

void DrawPanelColumn(EditorProgram& program) {
    SyncEditorPanels(program);
    const ScopedValue shown(program.layout.panelColumnShown, IsPanelColumnVisible(program));
    CreatePanelTextures(program);
    UpdatePanels(program, {.moduleRuns = InAnyMode(program, Mode::Module),
                           .paintBumpMode = program.shares.Get<SpraySettings>().paintOnBumpMap});
}

// Also brings back what a lost GPU had.
bool FitDevice(EditorProgram& program, int width, int height) {
    RenderDevice& device = program.device;
    const int formerWidth = device.screenWidth, formerHeight = device.screenHeight;
    const bool isResized = width != formerWidth || height != formerHeight;
    if (!CreateOrResizeDevice(device, width, height)) {
        return false;
    }
    if (isResized) {
        ResizeOffscreenTarget(device, width, height);
    }
    // Scripts choose their field of view for themselves.
    if (!InAnyMode(program, Mode::Game | Mode::Module)) {
        ResetProjectionDistance(device, width);
        if (const int chosen = CurrentEditor(program).shares.Get<ChosenViewDistance>().pixels;
            chosen > 0) {
            device.projectionDistance = static_cast<float>(chosen);
        }
    } else if (isResized) {
        FollowScreenSize(CurrentSession(program), formerWidth, formerHeight);
    }
    return true;
}

// ---- The steps

void Advance(EditorProgram& program) {
    if (PollSceneLoading(CurrentSession(program))) {
        RequestFrame(program);
    }
    PropagateSceneSettings(CurrentSession(program));
    if (program.workerDone) {
        RefreshWatchedPackedFiles(CurrentSession(program));
    }
    ScrollPanelsByKeys(program);
    ScrollTextureStrip(program);
    RunHeldKeys(program);
    UpdateObjectList(program);
    if (!InAnyMode(program, Mode::Locked)) {
        KeepObjectCurrent(program);
        LookAtNewCurrentObject(program);
        ApplyMapKeyTool(program);
        if (!IsBakedLightWaiting(program)) {
            SyncSceneObjectsAfterEdit(program);
        }
        SceneRecord& scene = CurrentScene(program);
        RefreshTextureDetails(scene, SceneRunShare<DetailedObjects>(scene));
        ShowChangedSlots(scene);
    }
    UpdateFrameCamera(program);
}

void DrawGuides(EditorProgram& program) {
    if (!CurrentEditor(program).viewOptions.guidesVisible || InAnyMode(program, Mode::Game)) {
        return;
    }
    DrawCameraTargetAxes(program);
    if (Keys(program).keyStates[Key::RightShift] != 0 &&
        !InAnyMode(program, Mode::Sculpt | Mode::CodeEditor)) {
        DrawSelectionRotationRings(program);
    }
}

// Without shadows while a code editor covers most of it.
void DrawMainView(EditorProgram& program) {
    int& shadows = SessionShare<ViewSwitches>(CurrentSession(program)).shadowsEnabled;
    const ScopedValue shown(shadows, InAnyMode(program, Mode::CodeEditor) ? 0 : shadows);
    DrawViewport(program, true);
}

void DrawEditedScene(EditorProgram& program) {
    Session& session = CurrentSession(program);
    SceneRecord& scene = CurrentScene(program);
    // A game's script may have chosen another scene.
    const ScopedValue current(session.scenes->currentScene, &scene);
    UseSceneTables(session, scene);
    UpdateFrameCamera(program);
    ClearTarget(program.device, 0, 0, 0, 1);
    program.device.farPlane = farPlaneOfViews;
    const ScopedValue nearPlane(program.device.nearPlane, NearPlaneOfView(program));
    SetEditorView(program);

    DrawBackgroundPicture(program, RunShare<GameBackground>(session).backgroundTexture);
    DrawGroundGrid(program);
    DrawMainView(program);
    DrawPlacingPreviews(program);
    DrawReplicateTools(program);
    DrawSculptTool(program);
    DrawMeasuring(program);
    DrawVertexProbe(program);
    DrawGuides(program);
    if (!RunShare<RenderSettings>(session).skipDraw) {
        if (scene.dayLightGlowOn) {
            DrawDayLightToScreen(scene);
        }
        DrawGlowPass(session, [&](bool fullPass) { DrawViewport(program, fullPass); });
    }
    Flush2DBatch(program.device);
}

// Also those that the script has shown or made, but not instances, which scripts name so.
void HideTagObjects(SceneRecord& scene) {
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        if (scene.addedObjects[i]->name == "TAG" && SourceOfInstance(scene, i) < 0) {
            scene.addedStates[i].visible = false;
        }
    }
}

// What users have opened over a game or beside it, also while it slides.
bool IsInterfaceOverGame(EditorProgram& program) {
    const EditorLayout& layout = program.layout;
    return IsScriptEditorSeen(program) || IsShaderEditorSeen(program) ||
           RunShare<GamePointer>(CurrentSession(program)).isCaptured || layout.viewTop > 0 ||
           layout.rightPanelWidth > 0 || layout.textureStripShown;
}

// What LOOP draws lies over the scene. False: the script has presented the frame itself.
bool DrawAndPlayGame(EditorProgram& program) {
    Session& session = CurrentSession(program);
    HideTagObjects(CurrentScene(program));
    if (PlayHiddenGames(program)) {
        PrepareFlatDrawing(program);
        Prepare3DDrawing(program);
    }
    // A script that drew the last frame will draw this one, too.
    const bool drawsFirst = !session.game->scriptFramePresented;
    if (drawsFirst) {
        DrawEditedScene(program);
    }
    program.host->drawsOverScriptFrames = IsInterfaceOverGame(program);
    {
        const bool isPlain = drawsFirst && !CurrentScene(program).superRender;
        const ScopedValue plainView(session.drawing->plainViewTarget,
                                    isPlain ? program.device.currentTargetId : -1);
        PlayGames(program);
    }
    const bool drawsOver = std::exchange(program.host->drawsOverScriptFrames, false);
    RequestFrame(program);
    if (!drawsFirst && !session.game->scriptFramePresented && session.game->gameRunActive) {
        DrawEditedScene(program);
    }
    return drawsOver || !session.game->scriptFramePresented;
}

void DrawModule(EditorProgram& program) {
    ClearTarget(program.device, 0, 0, 0, 1);
    program.device.farPlane = farPlaneOfViews;
    SetEditorView(program);
    DrawBackgroundPicture(program);
    ReadGameInput(program);
    RunModuleFrame(program);
    RequestFrame(program);
}

// From back to front. Each takes the mouse while it is under the pointer.
void DrawInterface(EditorProgram& program) {
    PrepareFlatDrawing(program);
    if (!InAnyMode(program, Mode::Module) && !IsCapturingMovie(program)) {
        DrawTextureGallery(program);
        DrawTextureStrip(program);
        DrawPublicParameters(program);
        DrawScriptEditor(program);
        DrawShaderEditor(program);
        DrawObjectListPanel(program);
        DrawFloatingWindows(program);
        DrawGroupTabs(program); // windows that lie over them keep the mouse
        DrawBankBrowser(program);
        DrawStockStrip(program);
        DrawCommandLine(program);
        RunAnimationPrompt(program);
        DrawUndoLabel(program);
        DrawDebugModeLabel(program);
    }
    DrawPanelColumn(program);
    SetFullViewport(program);
    RunModuleTitle(program);
    RunSceneTabBar(program);
    DrawVrLaunchButton(program);
}

// What the interface has left of the mouse.
void UseMouseInView(EditorProgram& program) {
    const ScopedValue nearPlane(program.device.nearPlane, NearPlaneOfView(program));
    Prepare3DDrawing(program);
    if (InAnyMode(program, Mode::Module)) {
        return; // its script has had it
    }
    ApplyGizmo(program);
    ApplyMouseTool(program);
    CheckHoveredTextures(program);
    if (UpdateEditorCamera(program)) {
        RequestFrame(program);
    }
    OpenContextMenuOnRelease(program);
}

void Present(EditorProgram& program) {
    SetScreenTarget(program.device);
    PresentFrame(program.device);
    if (program.device.status == GpuStatus::DeviceLost) {
        RequestFrame(program);
    }
    std::this_thread::sleep_for(
        std::chrono::milliseconds(CurrentEditor(program).viewOptions.frameDelayMilliseconds));
}

void Draw(EditorProgram& program) {
    BeginFrame(program.device);
    Prepare3DDrawing(program);
    if (InAnyMode(program, Mode::Module)) {
        DrawModule(program);
    } else if (!InAnyMode(program, Mode::Game)) {
        DrawEditedScene(program);
    } else if (!DrawAndPlayGame(program)) {
        return;
    }
    DrawInterface(program);
    UseMouseInView(program);
    Present(program);
}

} // namespace

void AddEditorPanels(EditorProgram& program) {
    BuildEditorPanels(program, [](int id) { return FindCommand(id) != nullptr; });
    program.shares.Get<UndoStepLabels>().labelOf = UndoLabelForCommand;
}

bool DrawEditorFrame(EditorProgram& program, int width, int height) {
    StartFrameInput(program);
    if (width > 0 && height > 0 && !IsSceneBusy(program)) {
        if (!FitDevice(program, width, height)) {
            return false;
        }
        AdvanceSceneTabBar(program);
        RelayoutWindows(program, width, height);
        FindCursorRegion(program);
        Advance(program);
        Draw(program);
        CaptureMovieFrame(program);
        UpdateStatusTip(program);
    }
    FinishFrameInput(program);
    return true;
}
