#include "editor/tools/bend_tool.h"

#include <array>
#include <cmath>
#include <utility>

#include "editor/history/undo_history.h"
#include "editor/state/command_ids.h"
#include "engine/edit/core/targets.h"
#include "engine/modeller/deforming/axis_deforming.h"
#include "engine/scene/scene_record.h"

namespace {

// A tab's share. The shape holds as long as nothing else changes the object, so that deforming it
// again and again doesn't add up.
struct BendState {
    AxisShape shape;
    uint64_t stamp = 0; // of the object, after its last deformation
    ObjectId object = 0;
    std::array<int, 2> axes = {}; // that it bends and stretches along
    int bendFalloff = 0;
    bool isStepOpen = false;
};

int ChosenAxis(const EditorModes& modes) {
    return modes.stretchAxis != 0 ? modes.stretchAxis : modes.bendAxis;
}

void RefreshShape(const MousePass& pass, BendState& state, ObjectRef object) {
    const Object3D& mesh = MeshOf(std::as_const(pass.scene), object);
    const ObjectId id = StateOf(pass.scene, object).id;
    const int axis = std::abs(ChosenAxis(pass.modes)) - 1;
    const bool onlySelected = pass.scene.vertexSelectMode;
    if (state.stamp != mesh.changed.Stamp() || state.object != id || state.shape.axis != axis ||
        state.shape.onlySelected != onlySelected) {
        state.shape = KeepAxisShape(mesh, axis, onlySelected);
        state.stamp = mesh.changed.Stamp();
        state.object = id;
    }
}

// From -1 to 1 over the view.
Vec2 PlaceInView(const EditorProgram& program) {
    const auto part = [](int place, int size) {
        const int half = std::max(size / 2, 1);
        return static_cast<float>(place - half) / static_cast<float>(half);
    };
    return {part(program.input.mouseX, program.layout.viewportWidth),
            part(program.input.mouseY, program.layout.viewportHeight)};
}

AxisDeformation DeformationOfPointer(const MousePass& pass, const BendState& state) {
    constexpr float mostStretch = 5, mostRadians = 2;
    const bool stretches = pass.modes.stretchAxis != 0;
    const bool isReversed = ChosenAxis(pass.modes) < 0;
    const float scale = stretches ? mostStretch : isReversed ? -mostRadians : mostRadians;
    const float atRest = stretches ? 1 : 0;
    const Vec2 place = PlaceInView(pass.program) * scale;
    return {.isReversed = isReversed,
            .falloff = static_cast<AxisFalloff>(state.bendFalloff),
            .stretches = stretches,
            .twists = IsKeyDown(pass, 'X'),
            .amounts = {IsKeyDown(pass, Key::LeftCtrl) ? atRest : place.x,
                        IsKeyDown(pass, Key::LeftShift) ? atRest : place.y}};
}

void Deform(MousePass& pass, BendState& state, ObjectRef object) {
    constexpr int firstBend[] = {CommandId::BendX, CommandId::BendY, CommandId::BendZ};
    constexpr int firstStretch[] = {CommandId::StretchX, CommandId::StretchY, CommandId::StretchZ};
    if (!std::exchange(state.isStepOpen, true) || !IsUndoStepOpen(pass.program)) {
        const int axis = std::abs(ChosenAxis(pass.modes)) - 1;
        RecordUndoStep(pass.program,
                       pass.modes.stretchAxis != 0 ? firstStretch[axis] : firstBend[axis]);
    }
    RefreshShape(pass, state, object);
    Object3D& mesh = MeshOf(pass.scene, object);
    DeformAlongAxis(mesh, state.shape, DeformationOfPointer(pass, state));
    state.stamp = mesh.changed.Stamp();
    RequestFrame(pass.program);
}

// They act once for each press.
bool TakeKey(MousePass& pass, int key) {
    return std::exchange(Keys(pass.program).keyStates[key], 0) != 0;
}

} // namespace

bool IsBending(const MousePass& pass) {
    BendState& state = CurrentEditor(pass.program).shares.Get<BendState>();
    const std::array axes = {std::abs(pass.modes.bendAxis), std::abs(pass.modes.stretchAxis)};
    if (std::exchange(state.axes, axes) != axes) { // each button begins anew
        state.shape = {};
        state.object = 0;
        state.bendFalloff = 0;
    }
    return ChosenAxis(pass.modes) != 0;
}

PassGoes ApplyBendStretchTool(MousePass& pass) {
    constexpr int falloffs = 3;
    EditorProgram& program = pass.program;
    BendState& state = CurrentEditor(program).shares.Get<BendState>();
    const std::optional<ObjectRef> object = CurrentObject(pass.scene);
    if (WorldObjectCount(pass.scene) + AddedObjectCount(pass.scene) == 0) {
        pass.modes.bendAxis = pass.modes.stretchAxis = 0;
        return PassGoes::On;
    }
    const bool isInView = program.input.cursorRegion == CursorRegion::Viewport;
    const bool isDragged = pass.mouse.rightHeld;
    if (isInView && TakeKey(pass, Key::Space)) {
        pass.modes.bendAxis = -pass.modes.bendAxis;
        pass.modes.stretchAxis = -pass.modes.stretchAxis;
    }
    const bool changesFalloff = isInView && !isDragged && object && TakeKey(pass, 'X');
    if (changesFalloff) {
        state.bendFalloff = (state.bendFalloff + 1) % falloffs;
    }
    if (object && (isDragged || changesFalloff)) {
        Deform(pass, state, *object);
    }
    if (!isDragged && std::exchange(state.isStepOpen, false)) {
        CloseUndoStep(program);
    }
    // The release opens no context menu, and the drag doesn't turn the camera.
    program.input.released[rightButton] = false;
    pass.mouse.toolConsumed |= isDragged;
    return isDragged ? PassGoes::NoFurther : PassGoes::On;
}
