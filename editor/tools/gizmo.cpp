#include "editor/tools/gizmo.h"

#include <algorithm>
#include <cmath>

#include "editor/history/gestures.h"
#include "editor/history/run_edit.h"
#include "editor/state/active_modes.h"
#include "editor/tools/mouse_tools.h"
#include "editor/viewport/view_handles.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/objects/transforming.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int uniformHandle = 3;    // 0 to 2 are those of the axes
constexpr float stepLength = 0.05f; // units or degrees; drags go by whole steps

struct Gizmo {
    StepKind kind;
    int key;
    float stepsOfPoint; // of the pointer's way
};

constexpr Gizmo gizmos[] = {
    {StepKind::Move, 'T', 0.625f}, {StepKind::Scale, 'S', 0.625f}, {StepKind::Rotate, 'R', 5}};

struct Grip {
    int handle = 0;
    Vec2 direction; // along a side of the screen; the pointer's way along it counts
};

// A tab's share.
struct GizmoDrag {
    const Gizmo* gizmo = nullptr; // null: there is no drag
    Grip grip;
    Vec2 gizmoPrevMouse;
    float speed = 1;
    int gesture = 0;
    float way = 0; // steps since the press
    float appliedSteps = 0;
    Vec3 start; // where the current object was
};

Vec2 PointerOf(const EditorInput& input) {
    return {static_cast<float>(input.mouseX), static_cast<float>(input.mouseY)};
}

// Regions that select vertices read S, and other keys while they are dragged.
bool IsForRegion(EditorProgram& program, const Gizmo& gizmo) {
    return program.shares.Get<MouseToolState>().selectionDragActive ||
           (gizmo.kind == StepKind::Scale && CurrentScene(program).vertexSelectMode &&
            HeldKeysOf(Keys(program)).space);
}

const Gizmo* GizmoOfKeys(EditorProgram& program) {
    constexpr unsigned withoutGizmo =
        Mode::Locked | Mode::Typing | Mode::Faces | Mode::FaceCreation | Mode::Sculpt |
        Mode::Shape | Mode::Paths | Mode::Spray | Mode::Brush | Mode::Mapper | Mode::Deforming;
    const KeyTable& keys = Keys(program);
    const Gizmo* gizmo = std::ranges::find_if(
        gizmos, [&keys](const Gizmo& one) { return keys.keyStates[one.key] != 0; });
    const bool isShown = gizmo != std::end(gizmos) && !InAnyMode(program, withoutGizmo) &&
                         !IsForRegion(program, *gizmo) &&
                         CurrentScene(program).selectedObjectIndex[0] >= 0 &&
                         keys.keyStates[Key::LeftShift] == 0 && keys.keyStates[Key::Ctrl] == 0;
    return isShown ? gizmo : nullptr;
}

// ---- Handles

// Those that scale and turn a single object follow its rotation.
HandlePoints PointsOfHandle(EditorProgram& program, StepKind kind, int handle) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    const bool isTurned = kind != StepKind::Move && object && !scene.multiSelectMode;
    const Mat4 turn = isTurned ? TurnMatrix(PlaceOf(ObjectOf(scene, *object)).rotation) : Mat4();
    HandlePoints points = kind == StepKind::Rotate
                              ? RotationHandlePoints(-UnitAxis(handle), scene.orbitAngles.distance)
                              : MoveHandlePoints(UnitAxis(handle), scene.orbitAngles.distance);
    for (Vec3& point : points) {
        point = Transformed(point, turn);
    }
    return points;
}

// The reach grows along the handle as its stroke does. Arrows are dragged towards their tips.
std::optional<Grip> PickGizmoHandle(EditorProgram& program, StepKind kind, int handle) {
    constexpr float gizmoHitTolerance = 8.533f; // points
    Mat4 world;
    Mat4TranslateVec(world, CurrentEditor(program).camera.cameraTarget);
    const Projector project(program.device, world);
    const HandlePoints points = PointsOfHandle(program, kind, handle);
    const Vec2 pointer = PointerOf(program.input);
    const float reachOfPiece = gizmoHitTolerance * program.layout.pixelsPerPoint / 31;
    Vec2 first, last, low, high;
    bool isHit = false;
    for (size_t i = 0; i < points.size(); i++) {
        const ScreenPoint seen = project(points[i]);
        const Vec2 here = {seen.x, seen.y};
        if (i == 0) {
            first = low = high = here;
        } else {
            for (const Vec2 sample : {last, (last + here) * 0.5f, here}) {
                isHit |= Vec2Length(pointer - sample) < reachOfPiece * static_cast<float>(i - 1);
            }
        }
        low = {std::min(low.x, here.x), std::min(low.y, here.y)};
        high = {std::max(high.x, here.x), std::max(high.y, here.y)};
        last = here;
    }
    if (!isHit) {
        return std::nullopt;
    }
    const bool isLevel = high.x - low.x > high.y - low.y;
    const bool isBackwards =
        kind != StepKind::Rotate && (isLevel ? last.x < first.x : last.y < first.y);
    return Grip{handle, (isLevel ? Vec2{1, 0} : Vec2{0, 1}) * (isBackwards ? -1.0f : 1.0f)};
}

std::optional<Grip> GripUnderCursor(EditorProgram& program, StepKind kind) {
    const EditorInput& input = program.input;
    if (input.cursorRegion != CursorRegion::Viewport || input.panelMouseCapture) {
        return std::nullopt;
    }
    if (kind == StepKind::Scale && HeldKeysOf(Keys(program)).space &&
        !InAnyMode(program, Mode::Multiple | Mode::Vertices)) {
        return Grip{uniformHandle, {0, 1}};
    }
    std::optional<Grip> grip;
    for (int handle = 2; handle >= 0 && !grip; handle--) {
        grip = PickGizmoHandle(program, kind, handle);
    }
    return grip;
}

void DrawGizmo(EditorProgram& program, StepKind kind, std::optional<Grip> grip, bool isDragged) {
    for (int handle = 0; handle < 3; handle++) {
        HandleLook look = {.colour = UnitAxis(handle)};
        if (!grip || (grip->handle != handle && grip->handle != uniformHandle)) {
            look.weight = isDragged ? 0.5f : 1;
            look.dimming = isDragged ? 2 : 1.4f;
        }
        DrawHandle(program, CurrentEditor(program).camera.cameraTarget,
                   PointsOfHandle(program, kind, handle), look);
    }
}

// ---- Edits

// Large objects go by larger steps, and small ones that are seen from nearby by smaller ones.
float SpeedFactor(const SceneRecord& scene) {
    constexpr float speedOfRadius = 0.02f;
    float speed = CloseUpScale(scene);
    for (const ObjectRef object : Targets(scene)) {
        speed = std::max(speed, std::trunc(speedOfRadius * ObjectRadius(MeshOf(scene, object))));
    }
    return speed;
}

Outcome Move(EditorProgram& program, Edit& edit, Vec3 offset) {
    const KeyTable& keys = Keys(program);
    const std::optional<ObjectRef> object = CurrentObject(edit.scene);
    const bool isLocal =
        object && edit.scene.vertexSelectMode && (HeldKeysOf(keys).alt || keys.keyStates['N'] != 0);
    // Up on the screen is out of the surface, wherever its stored normals point.
    if (isLocal && !IsStoredInsideOut(edit.scene, *object)) {
        offset.y = -offset.y;
    }
    return MoveSelection(edit, offset, {.ctrl = isLocal});
}

Outcome Scale(Edit& edit, const GizmoDrag& drag, float steps) {
    constexpr float partOfAmount = 0.25f;
    const std::optional<ObjectRef> object = CurrentObject(edit.scene);
    if (!object || edit.scene.vegetalEditMode || edit.scene.lightEditMode) {
        return NothingToDo();
    }
    if (edit.scene.superRender && !object->added) {
        return Refused("The baked light wouldn't fit any more: click the half moon first.");
    }
    if (Outcome checked = CheckOwnMeshes(edit.scene, {*object});
        !IsDone(checked) && !edit.scene.multiSelectMode) {
        return checked;
    }
    const float length = stepLength * drag.speed;
    if (drag.grip.handle != uniformHandle) {
        return GrowSelection(edit, UnitAxis(drag.grip.handle) * (length * steps), {});
    }
    if (SkeletonOf(edit.scene, *object) != nullptr) {
        return Refused("Objects with bones are scaled along one axis at a time: release Space.");
    }
    // Step by step, so that no drag is quick enough to turn the object inside out. A factor does
    // the same to objects of all sizes.
    const float factor = std::pow(1 + partOfAmount * stepLength, steps);
    TransformShape(edit, *object, ScaleMatrix({factor, factor, factor}));
    return Done();
}

Outcome Rotate(EditorProgram& program, Edit& edit, const Vec3& degrees) {
    const HeldKeys held = HeldKeysOf(Keys(program));
    if (edit.scene.vegetalEditMode) {
        return NothingToDo();
    }
    const float speed = edit.scene.vertexSelectMode && held.space ? 10 : 1;
    return RotateSelection(edit, degrees * speed, {.ctrl = held.ctrl});
}

Outcome ApplySteps(EditorProgram& program, const GizmoDrag& drag, float steps) {
    Edit edit = CurrentEdit(program);
    if (drag.gizmo->kind == StepKind::Scale) {
        return Scale(edit, drag, steps);
    }
    const Vec3 way = UnitAxis(drag.grip.handle) * (stepLength * steps);
    return drag.gizmo->kind == StepKind::Move ? Move(program, edit, way * drag.speed)
                                              : Rotate(program, edit, way);
}

// It rests while its key is up.
void ContinueDrag(EditorProgram& program, GizmoDrag& drag) {
    const Vec2 pointer = PointerOf(program.input);
    const Vec2 way = pointer - std::exchange(drag.gizmoPrevMouse, pointer);
    if (Keys(program).keyStates[drag.gizmo->key] == 0) {
        return;
    }
    drag.way += (way.x * drag.grip.direction.x + way.y * drag.grip.direction.y) *
                drag.gizmo->stepsOfPoint / program.layout.pixelsPerPoint;
    const float steps = std::trunc(drag.way);
    if (steps == std::exchange(drag.appliedSteps, steps)) {
        return;
    }
    ReturnToPress(program);
    if (steps != 0) {
        if (const Outcome outcome = ApplySteps(program, drag, steps); !IsDone(outcome)) {
            ShowStatusText(program, outcome.message);
        }
    }
    CurrentEditor(program).animationPlayState = animationKeysMoved;
    RequestFrame(program);
}

void EndDrag(EditorProgram& program, GizmoDrag& drag) {
    EndGesture(program);
    drag = {};
    RequestFrame(program);
}

} // namespace

void ApplyGizmo(EditorProgram& program) {
    EditorState& editor = CurrentEditor(program);
    GizmoDrag& drag = editor.shares.Get<GizmoDrag>();
    const EditorInput& input = program.input;
    if (!GoesOn(program, drag.gesture)) {
        drag = {};
    }
    const Gizmo* gizmo = drag.gizmo != nullptr ? drag.gizmo : GizmoOfKeys(program);
    editor.modes.gizmoDragActive = gizmo != nullptr;
    ViewOf(program).dragStart.reset();
    if (gizmo == nullptr) {
        return;
    }
    ResetViewStates(program.device);
    const std::optional<Grip> grip =
        drag.gizmo != nullptr ? drag.grip : GripUnderCursor(program, gizmo->kind);
    if (drag.gizmo == nullptr && grip && input.pressed[leftButton]) {
        if (const int gesture = BeginGesture(program, CommandId::QuickTransformStep)) {
            const SceneRecord& scene = CurrentScene(program);
            drag = {gizmo, *grip, PointerOf(input), SpeedFactor(scene), gesture};
            if (const std::optional<ObjectRef> object = CurrentObject(scene)) {
                drag.start = StandingPosition(ObjectOf(scene, *object));
            }
        }
    }
    DrawGizmo(program, gizmo->kind, grip, drag.gizmo != nullptr);
    if (drag.gizmo != nullptr) {
        ContinueDrag(program, drag);
        if (!input.mouseButtons[leftButton]) {
            EndDrag(program, drag);
        }
    }
    if (drag.gizmo != nullptr && drag.gizmo->kind == StepKind::Move &&
        !InAnyMode(program, Mode::Vertices | Mode::Rendered | Mode::Lights | Mode::Vegetals)) {
        ViewOf(program).dragStart = drag.start;
    }
}
