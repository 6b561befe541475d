#include "editor/tools/placing_tools.h"

#include "editor/canvas/canvas.h"
#include "editor/history/run_edit.h"
#include "editor/state/active_modes.h"
#include "editor/state/impostor_modes.h"
#include "editor/tools/click_pickers.h"
#include "editor/tools/surface_placing_tool.h"
#include "editor/viewport/selection_glow.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/game/run_shares.h"
#include "engine/mesh/measures.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/plants/vegetation_drawing.h"

namespace {

// Values of placingMode; the others are no tools of this file.
constexpr int placingReplicates = 0, placingOnWorldOnly = 4;

struct PreviewBuffer {
    uint64_t stamp = 0; // of the mesh
    float radius = 0;
    std::shared_ptr<VertexBuffer> buffer;
};

// A tab's share.
struct PlacingPreviews {
    PreviewBuffer ghost;
    std::array<PreviewBuffer, 4> thumbnails;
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
    PickFilter filter = ShownObjectsFilter(program);
    filter.multiSelectionMode = false;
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
        return;
    }
    const ObjectRef object = {picked.pickedTableAdded, picked.object};
    const int source = object.added ? SourceOfInstance(scene, object.index) : -1;
    const Object3D& shape = ShownShape(program, source >= 0 ? ObjectRef{true, source} : object);
    Mat4 turn;
    Mat4RotationPart(DrawnPlacement(MeshOf(scene, object)), turn);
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
    for (int key = '2'; std::unique_ptr<Object3D> & earlier : banks.replicateHistory) {
        if (take(key++) && earlier != nullptr) {
            std::swap(banks.replicateObject, earlier);
        }
    }
    if (take('Y')) {
        settings.placingYaw = (settings.placingYaw + quarterTurn) % wholeTurn;
    }
}

void Refresh(EditorProgram& program, PreviewBuffer& preview, const Object3D& mesh, bool isGhost) {
    if (preview.stamp != mesh.changed.Stamp()) {
        preview = {mesh.changed.Stamp(), ObjectRadius(mesh),
                   MakePreviewBuffer(program, mesh, isGhost)};
    }
}

// The object is made small and stands right before an eye of its own, so that nothing of the scene
// hides it.
void DrawThumbnail(EditorProgram& program, const PreviewBuffer& preview, int rowsFromBottom) {
    constexpr float sideOfWidth = 0.05f, pitchOfSide = 1.1f, distanceOfNearPlane = 2.5f;
    constexpr float groundAlpha = 0.75f, filledPart = 0.7f, largestOfDistance = 0.55f;
    RenderDevice& device = program.device;
    const EditorLayout& layout = program.layout;
    const float side = sideOfWidth * static_cast<float>(layout.viewportWidth);
    const int pitch = static_cast<int>(pitchOfSide * side), pixels = static_cast<int>(side);
    const int x = layout.viewportWidth - pitch, y = layout.viewportHeight - rowsFromBottom * pitch;
    if (pixels < 1 || y < layout.viewTop || !(preview.radius > 0)) {
        return;
    }
    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, device);
    FillBox(canvas, {static_cast<float>(x), static_cast<float>(y), side, side}, Look::frame,
            side / 10, groundAlpha);
    EndCanvas(canvas);
    ResetViewStates(device);
    SetViewport(device, x, y, x + pixels, y + pixels);
    SetProjectionForSize(device, layout.viewportWidth, layout.viewportWidth);
    SetViewMatrix(device, {});
    const float distance = distanceOfNearPlane * device.nearPlane;
    const float part = std::min(filledPart / device.projectionMatrix[0], largestOfDistance);
    const float scale = part * distance / preview.radius;
    Mat4 world;
    Mat4Scale(world, scale, scale, scale);
    Mat4RotateEulerDegrees(world, 0, 30, 0);
    Mat4RotateEulerDegrees(world, 25, 0, 0);
    Mat4Translate(world, 0, 0, distance);
    SetWorldMatrix(device, world);
    DrawViewBuffer(program, preview.buffer.get());
    SetEditorView(program);
}

void DrawThumbnails(EditorProgram& program, const ObjectBanks& banks) {
    auto& previews = CurrentEditor(program).shares.Get<PlacingPreviews>().thumbnails;
    for (int i = 0; i < std::ssize(previews); i++) {
        if (const auto& mesh = i == 0 ? banks.replicateObject : banks.replicateHistory[i - 1]) {
            Refresh(program, previews[i], *mesh, false);
            DrawThumbnail(program, previews[i], static_cast<int>(previews.size()) - i);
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
        PreviewBuffer& ghost = CurrentEditor(program).shares.Get<PlacingPreviews>().ghost;
        Refresh(program, ghost, *ShapeOfReplicate(edit), true);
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
    return IsClick(pass) && !pass.modes.placingSuppressed &&
           (pass.modes.poseVegetalMode || PlacesReplicates(pass.modes));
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
    if (!InAnyMode(program, Mode::Pasting) || InAnyMode(program, Mode::Locked)) {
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
