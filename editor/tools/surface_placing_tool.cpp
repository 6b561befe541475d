#include "editor/tools/surface_placing_tool.h"

#include <algorithm>

#include "editor/history/run_edit.h"
#include "editor/state/impostor_modes.h"
#include "editor/tools/click_pickers.h"
#include "editor/viewport/selection_glow.h"
#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/edit/shaping/surface_placing.h"
#include "engine/mesh/measures.h"
#include "engine/scene/drawing/object_visibility.h"

namespace {

// A tab's share.
struct SurfacePlacingView {
    float scalingFrames = 0; // that the user has held a key for it
    uint64_t madeFrom = 0;   // stamp of the mesh in the buffer
    std::shared_ptr<VertexBuffer> buffer;
};

std::optional<SurfaceSpot> SpotUnderCursor(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    if (program.input.cursorRegion != CursorRegion::Viewport || program.input.panelMouseCapture ||
        !CurrentObject(scene)) {
        return std::nullopt;
    }
    const PickRay ray = CursorRay(program);
    const Picked picked = PickPointUnderCursor(scene, ray);
    if (picked.object < 0 || picked.pickedFaceIndex < 0) {
        return std::nullopt;
    }
    const ObjectRef object = {picked.pickedTableAdded, picked.object};
    const int source = object.added ? SourceOfInstance(scene, object.index) : -1;
    const Object3D& shape = ShownShape(program, source >= 0 ? ObjectRef{true, source} : object);
    Mat4 turn;
    Mat4RotationPart(DrawnPlacement(MeshOf(scene, object)), turn);
    Vec3 normal = Transformed(shape.faces[picked.pickedFaceIndex].normal, turn);
    Vec3Normalize(normal);
    normal *= Vec3Dot(normal, ray.end - ray.eye) < 0 ? 1.0f : -1.0f;
    return SurfaceSpot{picked.grabPoint, normal, picked.pickedFaceIndex};
}

void TakeKeys(EditorProgram& program, SurfacePlacing& placing, SurfacePlacingView& view,
              ObjectBanks& banks) {
    constexpr float degreesInFrame = 5, radiiInFrame = 0.05f, quarterTurn = 90, wholeTurn = 360;
    constexpr float fineScale = 0.01f, coarseScale = 0.05f, fineFrames = 5;
    auto& keys = Keys(program).keyStates;
    const float frames = program.input.frameStepFactor;
    const auto way = [&](int less, int more) {
        return static_cast<float>((keys[more] != 0 ? 1 : 0) - (keys[less] != 0 ? 1 : 0)) * frames;
    };
    const auto take = [&](int key) { return std::exchange(keys[key], 0) != 0; };

    const float scaling = way(Key::PageDown, Key::PageUp);
    view.scalingFrames = scaling == 0 ? 0 : view.scalingFrames + frames;
    placing.toolScale = std::clamp(
        placing.toolScale + scaling * (view.scalingFrames > fineFrames ? coarseScale : fineScale),
        leastToolScale, mostToolScale);
    const float x = way(Key::Left, Key::Right), z = way(Key::Up, Key::Down);
    if (keys['L'] != 0) {
        const float step = radiiInFrame * ObjectRadius(*banks.replicateObject);
        placing.toolOffsetX += x * step;
        placing.toolOffsetZ += z * step;
    } else {
        placing.toolOffsetX = placing.toolOffsetZ = 0;
        placing.toolAngleY += x * degreesInFrame;
        placing.toolAngleX += z * degreesInFrame;
    }
    if (take('Y')) {
        const float turned = placing.toolAngleY + quarterTurn;
        placing.toolAngleY =
            std::trunc((turned > wholeTurn ? turned - wholeTurn : turned) / quarterTurn) *
            quarterTurn;
    }
    if (take(Key::Space)) {
        placing.toolScale = 1;
        placing.toolAngleX = placing.toolAngleY = 0;
    }
    for (int key = '2'; std::unique_ptr<Object3D> & earlier : banks.replicateHistory) {
        if (take(key++) && earlier != nullptr) {
            std::swap(banks.replicateObject, earlier);
        }
    }
    if (scaling != 0 || x != 0 || z != 0) {
        RequestFrame(program);
    }
}

bool IsToolOn(const EditorModes& modes) {
    return modes.poseAddedMode && !modes.poseVegetalMode &&
           modes.placingMode == static_cast<int>(ImpostorMode::SillyImpostors);
}

} // namespace

bool IsSurfacePlacingClick(const MousePass& pass) {
    return IsClick(pass) && !pass.modes.placingSuppressed && IsToolOn(pass.modes) &&
           pass.program.shares.Get<ImpostorModes>().patchMode == 0;
}

PassGoes ApplySurfacePlacingClick(MousePass& pass) {
    const ImpostorModes& modes = pass.program.shares.Get<ImpostorModes>();
    if (const std::optional<SurfaceSpot> spot = SpotUnderCursor(pass.program)) {
        const SurfaceCopy options = {.sinks = IsKeyDown(pass, Key::Shift),
                                     .follows = modes.spouzeFormMode,
                                     .reachesFar = IsKeyDown(pass, Key::LeftShift),
                                     .mindsGroup = IsKeyDown(pass, 'X'),
                                     .cut = static_cast<ReplicateCut>(modes.cutMode),
                                     .wholePart = IsKeyDown(pass, 'C')};
        RunEdit(pass.program, CommandId::AddAddedStep,
                [&](Edit& edit) { return PlaceOnSurface(edit, *spot, options); },
                {.refusalAsTip = true});
        CurrentEditor(pass.program).animationPlayState = animationKeysOutdated;
    }
    ConsumeClick(pass);
    return PassGoes::NoFurther;
}

void DrawSurfacePlacing(EditorProgram& program) {
    constexpr int bias = 8;
    constexpr float ringPoints = 40;
    Edit edit = CurrentEdit(program);
    if (!IsToolOn(CurrentEditor(program).modes) || edit.bench.banks->replicateObject == nullptr) {
        return;
    }
    SurfacePlacingView& view = CurrentEditor(program).shares.Get<SurfacePlacingView>();
    TakeKeys(program, edit.bench.shares.Get<SurfacePlacing>(), view, *edit.bench.banks);
    const std::optional<SurfaceSpot> spot = SpotUnderCursor(program);
    if (!spot || program.shares.Get<ImpostorModes>().patchMode != 0) {
        return;
    }
    const Object3D& shape = *ShapeOfReplicate(edit);
    if (std::exchange(view.madeFrom, shape.changed.Stamp()) != shape.changed.Stamp()) {
        view.buffer = MakePreviewBuffer(program, shape, true);
    }
    SetWorldMatrix(program.device, SurfacePlacement(edit, *spot, HeldKeysOf(Keys(program)).shift));
    SetRenderState(program.device, renderBlend, blendAlpha);
    SetRenderState(program.device, renderDepthBias, bias);
    DrawViewBuffer(program, view.buffer.get());
    ResetViewStates(program.device);

    Lines ring;
    const ScreenPoint seen = Projector(program.device)(spot->point);
    AddCircle(ring, {seen.x, seen.y, 0}, ringPoints * program.layout.pixelsPerPoint, 48,
              {.colour = {1, 1, 0}, .width = 2, .alpha = 0.7f});
    DrawScreenLines(program, ring);
}
