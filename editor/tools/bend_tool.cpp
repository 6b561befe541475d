#include "editor/tools/bend_tool.h"

#include <array>
#include <cmath>
#include <utility>

#include "editor/history/gestures.h"
#include "editor/state/command_ids.h"
#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_space.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/deforming/axis_deforming.h"
#include "engine/render/batch_2d.h"
#include "engine/render/builtin_textures.h"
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
    int gesture = 0;
};

int ChosenAxis(const EditorModes& modes) {
    return modes.stretchAxis != 0 ? modes.stretchAxis : modes.bendAxis;
}

void RefreshShape(const MousePass& pass, BendState& state, ObjectRef object) {
    const Object3D& mesh = ObjectOf(std::as_const(pass.scene), object);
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
    if (state.gesture == 0) {
        const int axis = std::abs(ChosenAxis(pass.modes)) - 1;
        state.gesture = BeginGesture(
            pass.program, pass.modes.stretchAxis != 0 ? firstStretch[axis] : firstBend[axis]);
    }
    RefreshShape(pass, state, object);
    Object3D& mesh = ObjectOf(pass.scene, object);
    DeformAlongAxis(mesh, state.shape, DeformationOfPointer(pass, state));
    state.stamp = mesh.changed.Stamp();
    RequestFrame(pass.program);
}

// ---- Hints

// Where the object stays as it is.
void DrawInfluence(EditorProgram& program, const Object3D& mesh, int chosenAxis) {
    constexpr int pieces = 32;
    constexpr LineStyle style = {.colour = {1, 1, 0}, .width = 1.5f};
    const int axis = std::abs(chosenAxis) - 1;
    const ObjectBounds bounds = VertexBounds(mesh);
    const Vec3 along = UnitAxis(axis), u = UnitAxis((axis + 1) % 3), v = UnitAxis((axis + 2) % 3);
    const Vec3 middle = along * Vec3Dot(along, chosenAxis < 0 ? bounds.min : bounds.max);
    const float radius = ObjectRadius(mesh);
    Lines ring;
    AddCircle(ring, {}, radius, pieces, style);
    for (SmoothLine& line : ring) {
        line.from = middle + u * line.from.x + v * line.from.y;
        line.to = middle + u * line.to.x + v * line.to.y;
    }
    SetWorldMatrix(program.device, StandingPlacement(mesh));
    DrawSceneLines(program, ring, LineDepth::Ignored);
    ResetWorldMatrix(program.device);
}

// From the middle of the view, in the colours of the axes that the pointer's way there acts on.
void DrawPointerHints(EditorProgram& program, const EditorModes& modes) {
    constexpr float halfBase = 0.03f; // of the view's height
    constexpr Vec3 yellow = {1, 1, 0}, red = {1, 0, 0}, green = {0, 1, 0}, blue = {0, 0, 1};
    const Vec2 middle = {static_cast<float>(program.layout.viewportWidth) / 2,
                         static_cast<float>(program.layout.viewportHeight) / 2};
    ResetViewStates(program.device);
    SetRenderState(program.device, renderDepth, depthOff);
    SetRenderState(program.device, renderCull, cullNone);
    SetRenderState(program.device, renderBlend, blendAlpha);
    SetCurrentTexture(program.device, whiteTexture);
    const auto point = [&](Vec2 direction, const Vec3& colour, float alpha) {
        const Vec2 tip = middle + Vec2{direction.x * middle.x, direction.y * middle.y};
        const Vec2 way = tip - middle;
        const Vec2 side = Vec2{-way.y, way.x} * (2 * halfBase * middle.y / Vec2Length(way));
        const Vec2 a = middle + side, b = middle - side;
        DrawTriangle2D(program.device, tip.x, tip.y, a.x, a.y, b.x, b.y, 0, 0, 0, 0, 0, 0, colour.x,
                       colour.y, colour.z, alpha);
    };
    if (modes.stretchAxis != 0) {
        constexpr float alpha = 0.1f;
        for (const Vec2 larger : {Vec2{1, 0}, {1, 1}, {0, 1}}) {
            point(larger, yellow, alpha);
        }
        point({-1, -1}, red, alpha); // there the object is turned round
    } else {
        constexpr float alpha = 0.2f;
        const int axis = std::abs(modes.bendAxis);
        point({1, 0}, axis == 1 ? green : red, alpha);
        point({0, 1}, axis == 3 ? green : blue, alpha);
    }
    ResetViewStates(program.device);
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
    if (state.gesture != 0 && !GoesOn(program, state.gesture)) {
        state.gesture = 0;
        pass.mouse.rightHeld = false; // until the next press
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
    const Outcome checked = CheckOwnMeshes(pass.scene, CurrentTarget(pass.scene));
    if (isDragged && object && !IsDone(checked)) {
        ShowStatusText(program, checked.message);
    } else if (IsDone(checked) && (isDragged || changesFalloff)) {
        Deform(pass, state, *object);
    }
    if (isInView && IsDone(checked)) {
        DrawInfluence(program, ObjectOf(std::as_const(pass.scene), *object),
                      ChosenAxis(pass.modes));
        DrawPointerHints(program, pass.modes);
    }
    if (!isDragged && std::exchange(state.gesture, 0) != 0) {
        EndGesture(program);
    }
    // The release opens no context menu, and the drag doesn't turn the camera.
    program.input.released[rightButton] = false;
    pass.mouse.toolConsumed |= isDragged;
    return isDragged ? PassGoes::NoFurther : PassGoes::On;
}
