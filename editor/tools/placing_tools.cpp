#include "editor/tools/placing_tools.h"

#include "editor/canvas/canvas.h"
#include "editor/history/run_edit.h"
#include "editor/state/active_modes.h"
#include "editor/state/impostor_modes.h"
#include "editor/tools/click_pickers.h"
#include "editor/tools/object_thumbnails.h"
#include "editor/tools/surface_placing_tool.h"
#include "editor/tools/texture_patch_tools.h"
#include "editor/viewport/selection_glow.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/edit/objects/duplication.h"
#include "engine/game/run_shares.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/plants/vegetation_drawing.h"
#include "engine/scene/scene_record.h"

namespace {

// Values of placingMode; the others are no tools of this file.
constexpr int placingReplicates = 0, placingOnWorldOnly = 4;

// A tab's share.
struct PlacingPreviews {
    ThumbnailBuffer ghost;
    std::array<ThumbnailBuffer, 4> thumbnails;
};

bool PlacesReplicates(const EditorModes& modes) {
    return modes.poseAddedMode && !modes.poseVegetalMode &&
           (modes.placingMode == placingReplicates || modes.placingMode == placingOnWorldOnly);
}

std::optional<Vec3> PointUnderCursor(EditorProgram& program) {
    const EditorModes& modes = CurrentEditor(program).modes;
    if (program.input.cursorRegion != CursorRegion::Viewport || program.input.panelMouseCapture) {
        return std::nullopt;
    }
    const PickFilter filter = PlacingFilter(program);
    const bool isWorldOnly = !modes.poseVegetalMode && modes.placingMode == placingOnWorldOnly;
    return (isWorldOnly ? PickWorldObjectForPlacing : PickObjectForPlacing)(
               CurrentScene(program), CursorRay(program), filter)
        .pickedPoint;
}

PlacingOptions OptionsOfKeys(EditorProgram& program) {
    const KeyTable& keys = Keys(program);
    return {.minds = CurrentEditor(program).modes.placingMode == placingReplicates,
            .snapsX = keys.keyStates['X'] != 0,
            .snapsZ = keys.keyStates['Z'] != 0,
            .stands = HeldKeysOf(keys).shift};
}

// ---- Clicks

void PlaceLightAtCursor(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    const PickRay ray = CursorRay(program);
    const Picked picked = PickCurrentObjectHits(scene, ray);
    if (picked.object < 0) {
        ShowStatusText(program, "New lamps go on the selected object: click there.");
        return;
    }
    const ObjectRef object = {picked.pickedTableAdded, picked.object};
    const Object3D& shape = ShownShape(program, ShownObject(scene, object));
    Mat4 turn;
    Mat4RotationPart(StandingPlacement(ObjectOf(scene, object)), turn);
    Vec3 normal = Transformed(shape.faces[picked.pickedFaceIndex].normal, turn);
    normal *= Vec3Dot(normal, ray.end - ray.eye) < 0 ? 1.0f : -1.0f;
    RunEdit(program, CommandId::AddLightStep, [normal, point = picked.grabPoint](Edit& edit) {
        return AddLightOnFace(edit, point, normal);
    });
}

void PlaceVegetalAtCursor(EditorProgram& program) {
    const int source = CurrentEditor(program).modes.poseVegetalIndex;
    if (const std::optional<Vec3> point = PointUnderCursor(program)) {
        RunEdit(program, CommandId::AddVegetalStep,
                [=](Edit& edit) { return PlaceVegetal(edit, source, *point); },
                {.refusalAsTip = true});
    }
}

void PlaceAddedObjectAtCursor(EditorProgram& program) {
    const PlacingOptions options = OptionsOfKeys(program);
    if (const std::optional<Vec3> point = PointUnderCursor(program)) {
        RunEdit(program, CommandId::AddAddedStep,
                [=](Edit& edit) { return PlaceReplicate(edit, *point, options); },
                {.refusalAsTip = true});
        CurrentEditor(program).animationPlayState = animationKeysOutdated;
    }
}

// ---- Previews

void TakePlacingKeys(EditorProgram& program, ObjectBanks& banks, PlacingSettings& settings) {
    constexpr int quarterTurn = 90, wholeTurn = 360;
    const auto take = [&program](int key) {
        return std::exchange(Keys(program).keyStates[key], 0) != 0;
    };
    for (int i = 0; i < std::ssize(banks.replicateHistory); i++) {
        if (take('2' + i)) {
            SwapReplicate(banks, i);
        }
    }
    if (take('Y')) {
        settings.placingYaw = (settings.placingYaw + quarterTurn) % wholeTurn;
    }
}

// Beside the right edge of the view, from its bottom up.
void DrawReplicate(EditorProgram& program, const ThumbnailBuffer& preview, int rowsFromBottom) {
    constexpr float sideOfWidth = 0.05f, pitchOfSide = 1.1f, groundAlpha = 0.75f;
    const EditorLayout& layout = program.layout;
    const float side = sideOfWidth * static_cast<float>(layout.viewportWidth);
    const int pitch = static_cast<int>(pitchOfSide * side);
    const int x = layout.viewportWidth - pitch, y = layout.viewportHeight - rowsFromBottom * pitch;
    if (side < 1 || y < layout.viewTop) {
        return;
    }
    const PixelBox box = {static_cast<float>(x), static_cast<float>(y), side, side};
    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, program.device);
    FillBox(canvas, box, Look::frame, side / 10, groundAlpha);
    EndCanvas(canvas);
    DrawThumbnail(program, preview, box);
}

void DrawThumbnails(EditorProgram& program, const ObjectBanks& banks) {
    auto& previews = CurrentEditor(program).shares.Get<PlacingPreviews>().thumbnails;
    for (int i = 0; i < std::ssize(previews); i++) {
        if (const auto& mesh = i == 0 ? banks.replicateObject : banks.replicateHistory[i - 1]) {
            RefreshThumbnail(program, previews[i], *mesh);
            DrawReplicate(program, previews[i], static_cast<int>(previews.size()) - i);
        }
    }
}

void DrawPlacingPreview(EditorProgram& program) {
    constexpr int bias = 8;
    Edit edit = CurrentEdit(program);
    PlacingSettings& settings = edit.bench.shares.Get<PlacingSettings>();
    if (edit.bench.banks->replicateObject == nullptr) {
        return;
    }
    TakePlacingKeys(program, *edit.bench.banks, settings);
    if (const std::optional<Vec3> point = PointUnderCursor(program)) {
        ThumbnailBuffer& ghost = CurrentEditor(program).shares.Get<PlacingPreviews>().ghost;
        RefreshThumbnail(program, ghost, *ShapeOfReplicate(edit), true);
        Mat4 world;
        Mat4RotateEulerDegrees(world, 0, static_cast<float>(settings.placingYaw), 0);
        Mat4TranslateVec(world, ReplicatePlace(edit, *point, OptionsOfKeys(program)));
        SetWorldMatrix(program.device, world);
        SetRenderState(program.device, renderBlend, blendAlpha);
        SetRenderState(program.device, renderDepthBias, bias);
        DrawViewBuffer(program, ghost.buffer.get());
        ResetViewStates(program.device);
    }
    DrawThumbnails(program, *edit.bench.banks);
}

void DrawVegetalPreview(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const auto source = static_cast<size_t>(CurrentEditor(program).modes.poseVegetalIndex);
    const std::optional<Vec3> point = PointUnderCursor(program);
    if (point && source < scene.vegetals.size()) {
        Mat4 world;
        Mat4TranslateVec(world, *point);
        SetWorldMatrix(program.device, world);
        DrawVegetation(program.device, SessionShare<VegetationEffects>(CurrentSession(program)),
                       *scene.vegetals[source].displayed, {.direction = scene.lightDirection});
    }
}

} // namespace

PickFilter PlacingFilter(EditorProgram& program) {
    PickFilter filter = ShownObjectsFilter(program);
    filter.multiSelectionMode = false;
    filter.isLeftOut = [&scene = CurrentScene(program),
                        isHidden = std::move(filter.isLeftOut)](ObjectRef object) {
        return IsNavigationMesh(ObjectOf(scene, object)) || isHidden(object);
    };
    return filter;
}

bool IsLightClick(const MousePass& pass) {
    return IsClick(pass) && pass.scene.lightEditMode;
}

PassGoes ApplyLightClick(MousePass& pass) {
    if (!SelectLightUnderCursor(pass)) {
        PlaceLightAtCursor(pass.program);
    }
    ConsumeClick(pass);
    return PassGoes::NoFurther;
}

bool IsPlacingClick(const MousePass& pass) {
    return IsClick(pass) && (pass.modes.poseVegetalMode || PlacesReplicates(pass.modes));
}

PassGoes ApplyPlacingClick(MousePass& pass) {
    (pass.modes.poseVegetalMode ? PlaceVegetalAtCursor : PlaceAddedObjectAtCursor)(pass.program);
    ConsumeClick(pass);
    return PassGoes::NoFurther;
}

void DrawPlacingPreviews(EditorProgram& program) {
    const EditorModes& modes = CurrentEditor(program).modes;
    if (!modes.poseAddedMode) {
        // Each time that the mode is switched on, a new group begins.
        CurrentSession(program).workbench->shares.Get<PlacingSettings>().singleGroup = 0;
    }
    if (InAnyMode(program, Mode::Locked) || HasReplicateTool(program.shares.Get<ImpostorModes>())) {
        return;
    }
    DrawTexturePatchPreview(program);
    if (!InAnyMode(program, Mode::Pasting)) {
        return;
    }
    ResetViewStates(program.device);
    if (modes.poseVegetalMode) {
        DrawVegetalPreview(program);
    } else if (PlacesReplicates(modes)) {
        DrawPlacingPreview(program);
    } else if (modes.placingMode == static_cast<int>(ImpostorMode::SillyImpostors)) {
        DrawSurfacePlacing(program);
        ResetViewStates(program.device);
        DrawThumbnails(program, *CurrentSession(program).workbench->banks);
    }
    ResetViewStates(program.device);
}
