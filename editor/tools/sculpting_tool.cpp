#include "editor/tools/sculpting_tool.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "editor/state/active_modes.h"
#include "editor/state/command_ids.h"
#include "editor/viewport/picking.h"
#include "editor/viewport/selection_glow.h"
#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_overlays.h"
#include "editor/viewport/view_space.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/core/workbench.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/deforming/brush_sculpting.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/drawing.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr float smallestSize = 0.05f, mostForce = 0.2f, mostSlide = 0.2f;
constexpr float shapeSide = 128, shapeMargin = 6; // points

// The program's share.
struct SculptStroke {
    SculptSurface surface;
    bool isOn = false;
    float frames = 0; // that it has lasted, while the brush fades
    float meanPerimeter = 0;
};

// Sixtieths of a second. After a rest the first frame is no longer than others.
float FrameLength(const MousePass& pass) {
    constexpr float longest = 4;
    return std::clamp(pass.program.input.frameStepFactor, 0.0f, longest);
}

// ---- Keys

// 1, -1 or 0.
float Direction(const MousePass& pass, std::initializer_list<int> more,
                std::initializer_list<int> less) {
    const auto isDown = [&pass](int key) { return IsKeyDown(pass, key); };
    return static_cast<float>(std::ranges::any_of(more, isDown)) -
           static_cast<float>(std::ranges::any_of(less, isDown));
}

// The program's share.
struct TypedSign {
    char32_t sign = 0;
    int key = 0; // that typed it
};

// The last character that was typed, until its key is released; 0: none. The signs of the main keys
// lie elsewhere on each keyboard.
char32_t HeldCharacter(MousePass& pass) {
    TypedSign& typed = pass.program.shares.Get<TypedSign>();
    KeyTable& keys = Keys(pass.program);
    while (const char32_t character = TakeTypedCharacter(keys)) {
        typed = {character, keys.lastKeyCode};
    }
    typed.sign = IsKeyDown(pass, typed.key) ? typed.sign : 0;
    return typed.sign;
}

void ApplyBrushKeys(MousePass& pass, SculptBrushState& brush) {
    constexpr float degrees = 4, sizeStep = 0.01f, forceStep = 0.002f;
    float plus = Direction(pass, {Key::PadAdd, Key::Plus}, {Key::PadSubtract, Key::Minus});
    float times = Direction(pass, {Key::PadMultiply}, {Key::PadDivide, Key::Slash});
    if (const char32_t sign = HeldCharacter(pass);
        sign == '+' || sign == '-' || sign == '*' || sign == '/') {
        plus = sign == '+' ? 1.0f : sign == '-' ? -1.0f : 0.0f;
        times = sign == '*' ? 1.0f : sign == '/' ? -1.0f : 0.0f;
    }
    const float frames = FrameLength(pass);
    if (IsKeyDown(pass, Key::LeftCtrl)) {
        brush.angle -= plus * degrees * frames;
        brush.slide = std::clamp(brush.slide + times * forceStep * frames, 0.0f, mostSlide);
    } else if (IsKeyDown(pass, Key::Space)) {
        brush.force = IsKeyDown(pass, Key::RightShift)  ? -mostForce
                      : IsKeyDown(pass, Key::LeftShift) ? mostForce
                                                        : brush.force;
    } else {
        brush.size = std::clamp(brush.size + plus * sizeStep * frames, smallestSize, 1.0f);
        brush.force = std::clamp(brush.force + times * forceStep * frames, -mostForce, mostForce);
    }
    if (plus != 0 || times != 0) {
        RequestFrame(pass.program);
    }
}

// X, Y and Z turn the stamp, with Shift they make it larger, and W begins anew.
void ApplyStampKeys(MousePass& pass, SculptBrushState& brush) {
    constexpr float degrees = 5, scaleStep = 0.05f;
    if (!brush.useReplicate) {
        return;
    }
    const bool scales = IsKeyDown(pass, Key::LeftShift);
    const float step = (scales ? scaleStep : degrees) * FrameLength(pass);
    const auto along = [&](int key) { return IsKeyDown(pass, key) ? step : 0; };
    const Vec3 change = {along('X'), along('Y'), along('Z')};
    (scales ? brush.stampScale : brush.stampRotation) += change;
    if (IsKeyDown(pass, 'W')) {
        brush.stampRotation = brush.stampScale = {};
    }
    if (change != Vec3{}) {
        RequestFrame(pass.program);
    }
}

// Null: it isn't used, or has no size yet.
const Object3D* StampOf(EditorProgram& program, const SculptBrushState& brush) {
    const Object3D* stamp = CurrentSession(program).workbench->banks->replicateObject.get();
    const Vec3& scale = brush.stampScale;
    return brush.useReplicate && scale.x * scale.y * scale.z > 0 ? stamp : nullptr;
}

// ---- The shape, a picture in the corner of the view

Vec2 ShapeCorner(const EditorProgram& program) {
    constexpr float groupTabsPoints = 32;
    const float scale = program.layout.pixelsPerPoint;
    return {(groupTabsPoints + shapeMargin) * scale,
            static_cast<float>(program.layout.viewTop) + shapeMargin * scale};
}

bool IsInShape(const EditorProgram& program, int x, int y) {
    const Vec2 way = Vec2{static_cast<float>(x), static_cast<float>(y)} - ShapeCorner(program);
    const float side = shapeSide * program.layout.pixelsPerPoint;
    return way.x >= 0 && way.y >= 0 && way.x < side && way.y < side;
}

void ChooseShape(MousePass& pass) {
    EditorProgram& program = pass.program;
    BrushList& list = program.brushes;
    if (list.brushes.empty()) {
        LoadBrushList(list, program.device, program.folders.program);
    }
    if (list.brushes.empty()) {
        AddRoundBrush(list, program.device);
    }
    int step = 0;
    if (std::exchange(Keys(program).keyStates[Key::Tab], 0) != 0) {
        step = IsKeyDown(pass, Key::LeftShift) ? -1 : 1;
    } else if (IsPress(pass) && IsInShape(program, pass.mouse.pressX, pass.mouse.pressY)) {
        step = 1;
    }
    if (step != 0) {
        const int count = static_cast<int>(list.brushes.size());
        ChooseBrush(list, program.device, (list.currentBrush + step + count) % count);
    }
}

BrushShape CurrentShape(const EditorProgram& program) {
    const BrushList& list = program.brushes;
    if (list.brushes.empty()) {
        return {};
    }
    const Brush& brush = list.brushes[list.currentBrush];
    return {brush.grey, brush.picture.width, brush.picture.height};
}

void DrawShape(EditorProgram& program, const SculptBrushState& brush) {
    RenderDevice& device = program.device;
    const float scale = program.layout.pixelsPerPoint, side = shapeSide * scale;
    const auto [x, y] = ShapeCorner(program);
    ResetViewStates(device);
    SetRenderState(device, renderDepth, depthOff);
    SetCurrentTexture(device, whiteTexture);
    DrawQuad2D(device, x - scale, y - scale, side + 2 * scale, side + 2 * scale, 0, 0, 1, 1, 0, 0,
               0);
    SetCurrentTexture(device, paintBrushTexture);
    DrawQuad2D(device, x, y, side, side, 0, 0, 1, 1, 1, 1, 1);
    SetCurrentTexture(device, whiteTexture);
    ResetViewStates(device);
    DrawViewLabel(
        program, {x, y + side + 4 * scale},
        Joined("Force: ", FormatFixed(brush.force, 3), " / ", FormatFixed(brush.slide, 3)), 11);
    DrawViewLabel(program, {x, y + side + 26 * scale},
                  Joined("Scale: ", FormatFixed(brush.size, 3)), 11);
}

// ---- The brush on the object

void DrawFootprint(EditorProgram& program, const Mat4& placement, const SculptBrushState& brush,
                   const BrushTouch& touch, const SculptFootprint& footprint) {
    constexpr int pieces = 48;
    constexpr LineStyle rim = {.colour = {1, 1, 0}, .width = 1.5f};
    constexpr LineStyle arrow = {.colour = {0, 0.78f, 1}, .width = 2};
    const auto pointAt = [&](float degrees, float distance) {
        const float angle = degrees * std::numbers::pi_v<float> / 180;
        const Vec3 way = footprint.up * std::sin(angle) + footprint.side * std::cos(angle);
        return Transformed(touch.point + way * (distance * footprint.radius), placement);
    };
    Lines lines;
    for (int i = 0; i < pieces; i++) {
        constexpr float step = 360.0f / pieces;
        const float degrees = static_cast<float>(i) * step;
        lines.push_back({pointAt(degrees, 1), pointAt(degrees + step, 1), rim});
    }
    if (brush.slideMode) {
        const Vec3 tip = pointAt(brush.angle, 1);
        lines.push_back({pointAt(brush.angle, 0), tip, arrow});
        lines.push_back({pointAt(brush.angle + 15, 0.75f), tip, arrow});
        lines.push_back({pointAt(brush.angle - 15, 0.75f), tip, arrow});
    }
    ResetViewStates(program.device);
    DrawSceneLines(program, lines, LineDepth::Ignored);
}

// The program's share.
struct StampPreview {
    uint64_t stamp = 0; // of the mesh
    std::shared_ptr<VertexBuffer> buffer;
};

void DrawStamp(EditorProgram& program, const Object3D& stamp, const Mat4& world) {
    constexpr int bias = 8;
    StampPreview& preview = program.shares.Get<StampPreview>();
    if (preview.stamp != stamp.changed.Stamp()) {
        preview = {stamp.changed.Stamp(), MakePreviewBuffer(program, stamp, true)};
    }
    ResetViewStates(program.device);
    SetWorldMatrix(program.device, world);
    SetRenderState(program.device, renderBlend, blendAlpha);
    SetRenderState(program.device, renderDepthBias, bias);
    DrawViewBuffer(program, preview.buffer.get());
    ResetViewStates(program.device);
}

SculptSelection SelectionOf(const SceneRecord& scene) {
    return scene.faceSelectMode     ? SculptSelection::Faces
           : scene.vertexSelectMode ? SculptSelection::Vertices
                                    : SculptSelection::Any;
}

// After the object has grown under the brush, which keeps its size in the world.
void MeasureSculpted(const MousePass& pass, SculptStroke& stroke, const Object3D& mesh,
                     SculptBrushState& brush) {
    const float radiusBefore = stroke.surface.objectRadius;
    stroke.surface = MakeSculptSurface(mesh, brush, SelectionOf(pass.scene));
    if (stroke.surface.objectRadius > 0) {
        brush.size =
            std::clamp(brush.size * radiusBefore / stroke.surface.objectRadius, smallestSize, 1.0f);
    }
}

BrushTouch TouchOf(const MousePass& pass, const SculptStroke& stroke, ObjectRef object,
                   const Picked& picked, const Mat4& placement) {
    const Object3D& mesh = ObjectOf(pass.scene, object);
    Mat4 toObject;
    Mat4Inverse(toObject, placement);
    return {.face = picked.pickedFaceIndex,
            .point = Transformed(picked.grabPoint, toObject),
            .normal = mesh.faces[picked.pickedFaceIndex].normal,
            .side = IsStoredInsideOut(pass.scene, object) ? -1.0f : 1.0f,
            .strokeFrames = stroke.frames,
            .frames = FrameLength(pass),
            .onlyAxis = IsKeyDown(pass, 'Z')   ? 2
                        : IsKeyDown(pass, 'Y') ? 1
                        : IsKeyDown(pass, 'X') ? 0
                                               : -1,
            .byFaceNormals = IsKeyDown(pass, Key::LeftShift),
            .shape = CurrentShape(pass.program)};
}

void Sculpt(MousePass& pass, SculptStroke& stroke, ObjectRef object, const BrushTouch& touch,
            const SculptFootprint& footprint, SculptBrushState& brush) {
    if (!std::exchange(stroke.isOn, true)) {
        stroke.meanPerimeter = stroke.surface.meanPerimeter;
    }
    OpenToolStep(pass, CommandId::BrushStep);
    std::unique_ptr<Object3D> divided = SculptNodes(stroke.surface, ObjectOf(pass.scene, object),
                                                    footprint, brush, touch, stroke.meanPerimeter);
    if (divided != nullptr) {
        ReplaceMesh(pass.scene, object, std::move(divided), ShapeIs::Other);
        MeasureSculpted(pass, stroke, ObjectOf(pass.scene, object), brush);
    }
    stroke.frames += brush.fadeMode != 0 ? touch.frames : 0;
}

void BrushObject(MousePass& pass, ObjectRef object, SculptBrushState& brush) {
    EditorProgram& program = pass.program;
    SculptStroke& stroke = program.shares.Get<SculptStroke>();
    if (!pass.mouse.buttonHeld && std::exchange(stroke.isOn, false)) {
        stroke.frames = 0;
        const Object3D& mesh = ObjectOf(pass.scene, object);
        if (stroke.surface.stamp == mesh.changed.Stamp()) { // else another one is current now
            MeasureSculpted(pass, stroke, mesh, brush);
        }
    }
    const bool isInView =
        program.input.cursorRegion == CursorRegion::Viewport && !program.input.panelMouseCapture;
    if (!isInView) {
        return;
    }
    const Picked picked = PickPointUnderCursor(pass.scene, CursorRay(program));
    if (picked.object != object.index || picked.pickedFaceIndex < 0) {
        return;
    }
    const SculptSelection selection = SelectionOf(pass.scene);
    if (!IsSurfaceOf(stroke.surface, ObjectOf(pass.scene, object), brush, selection)) {
        stroke.surface = MakeSculptSurface(ObjectOf(pass.scene, object), brush, selection);
    }
    const Mat4 placement = StandingPlacement(ObjectOf(pass.scene, object));
    BrushTouch touch = TouchOf(pass, stroke, object, picked, placement);
    touch.stamp = StampOf(program, brush);
    if (touch.stamp != nullptr) {
        Mat4 inWorld, toObject;
        Mat4ScaleVec(inWorld, brush.stampScale);
        Mat4RotateEulerDegreesVec(inWorld, brush.stampRotation);
        Mat4TranslateVec(inWorld, picked.grabPoint);
        Mat4Inverse(toObject, placement);
        Mat4Multiply(touch.stampPlacement, inWorld, toObject);
        DrawStamp(program, *touch.stamp, inWorld);
    }
    const SculptFootprint footprint =
        FindFootprint(stroke.surface, ObjectOf(pass.scene, object), brush, touch);
    DrawFootprint(program, placement, brush, touch, footprint);
    if (pass.mouse.buttonHeld && !footprint.nodes.empty()) {
        Sculpt(pass, stroke, object, touch, footprint, brush);
    } else if (IsPress(pass) && footprint.nodes.empty()) {
        const bool isLimited = std::ranges::count(stroke.surface.isLocked, true) > 0;
        ShowStatusText(program, isLimited ? "The brush only moves selected faces and vertices."
                                          : noVerticesInReach);
    }
}

} // namespace

bool IsBrushing(const MousePass& pass) {
    return pass.modes.brushingMode && !InAnyMode(pass.program, Mode::CodeEditor);
}

PassGoes ApplySculptBrush(MousePass& pass) {
    const std::optional<ObjectRef> object = CurrentObject(pass.scene);
    if (!object) {
        pass.modes.brushingMode = false;
        return PassGoes::NoFurther;
    }
    SculptBrushState& brush = pass.program.shares.Get<SculptBrushState>();
    ApplyBrushKeys(pass, brush);
    ApplyStampKeys(pass, brush);
    ChooseShape(pass);
    const bool isOnShape =
        pass.mouse.buttonHeld && IsInShape(pass.program, pass.mouse.pressX, pass.mouse.pressY);
    if (!isOnShape) {
        BrushObject(pass, *object, brush);
    }
    if (pass.mouse.buttonHeld) { // it works on while the pointer rests
        pass.mouse.toolConsumed = true;
        RequestFrame(pass.program);
    }
    DrawShape(pass.program, brush);
    return PassGoes::NoFurther;
}
