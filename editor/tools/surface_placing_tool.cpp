#include "editor/tools/surface_placing_tool.h"

#include <algorithm>

#include "editor/history/run_edit.h"
#include "editor/state/impostor_modes.h"
#include "editor/tools/click_pickers.h"
#include "editor/viewport/selection_glow.h"
#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_markers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/banks/replicate_patches.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/edit/objects/duplication.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/shaping/surface_placing.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

// A tab's share.
struct SurfacePlacingView {
    float scalingFrames = 0; // that the user has held a key for it
    uint64_t madeFrom = 0;   // stamp of the mesh in the buffer
    std::shared_ptr<VertexBuffer> buffer;
};

struct FoundSpot {
    SurfaceSpot spot;
    // What the copy has turned to, in the world.
    std::optional<Vec3> corner;
    std::optional<std::pair<Vec3, Vec3>> edge;
};

struct FaceSurroundings {
    std::array<std::optional<Vec3>, 3> beyondEdges; // normals of the faces across
    std::array<Vec3, 3> atCorners;                  // those of all faces there, added up
};

FaceSurroundings LookAround(const Object3D& shape, int face) {
    const std::array<Vec3, 3> corners = FaceCorners(shape, shape.faces[face]);
    FaceSurroundings found;
    for (int i = 0; i < FaceCount(shape); i++) {
        const std::array<Vec3, 3> others = FaceCorners(shape, shape.faces[i]);
        const auto shares = [&](int corner) {
            return std::ranges::any_of(others, [&](const Vec3& other) {
                return Vec3Length(other - corners[corner]) < TINY_EPSILON;
            });
        };
        for (int k = 0; k < 3; k++) {
            if (shares(k)) {
                found.atCorners[k] += shape.faces[i].normal;
                if (i != face && shares((k + 1) % 3)) {
                    found.beyondEdges[k] = shape.faces[i].normal;
                }
            }
        }
    }
    return found;
}

// The copy leans over the edge or the corner that is near the pointer.
void SnapToRim(EditorProgram& program, const Object3D& shape, const Mat4& placement, float side,
               FoundSpot& found) {
    constexpr float edgeReach = 42, cornerReach = 21, sharpEdge = 0.9f; // points
    Mat4 turn;
    Mat4RotationPart(placement, turn);
    const auto inWorld = [&](const Vec3& normal) {
        Vec3 turned = Transformed(normal, turn) * side;
        Vec3Normalize(turned);
        return turned;
    };
    const std::array<Vec3, 3> corners = FaceCorners(shape, shape.faces[found.spot.face]);
    const FaceSurroundings around = LookAround(shape, found.spot.face);
    const Projector project(program.device, placement);
    std::array<Vec3, 3> seen;
    for (int k = 0; k < 3; k++) {
        const ScreenPoint point = project(corners[k]);
        if (point.distance <= 0) {
            return;
        }
        seen[k] = {point.x, point.y, 0};
    }
    const float pixels = program.layout.pixelsPerPoint;
    const Vec3 mouse = {static_cast<float>(program.input.mouseX),
                        static_cast<float>(program.input.mouseY), 0};
    const Vec3 faceNormal = found.spot.normal;

    int edge = -1, corner = 0;
    float edgeDistance = 0;
    for (int k = 0; k < 3; k++) {
        Vec3 way = seen[(k + 1) % 3] - seen[k];
        if (around.beyondEdges[k] && Vec3Normalize(way) > 0) {
            const float distance = Vec3Length(Cross(mouse - seen[k], way)) / pixels;
            if (edge < 0 || distance < edgeDistance) {
                edge = k;
                edgeDistance = distance;
            }
        }
        if (Vec3Length(mouse - seen[k]) < Vec3Length(mouse - seen[corner])) {
            corner = k;
        }
    }
    Vec3& normal = found.spot.normal;
    if (edge >= 0) {
        const Vec3 beyond = inWorld(*around.beyondEdges[edge]);
        const float share = std::max(0.5f - edgeDistance / (2 * edgeReach), 0.0f);
        normal = faceNormal * (1 - share) + beyond * share;
        Vec3Normalize(normal);
        if (Vec3Dot(faceNormal, beyond) < sharpEdge) {
            found.edge = {Transformed(corners[edge], placement),
                          Transformed(corners[(edge + 1) % 3], placement)};
        }
    }
    const float cornerDistance = Vec3Length(mouse - seen[corner]) / pixels;
    if (cornerDistance < cornerReach) {
        const float share = 1 - cornerDistance / cornerReach;
        normal = normal * (1 - share) + inWorld(around.atCorners[corner]) * share;
        Vec3Normalize(normal);
        found.corner = Transformed(corners[corner], placement);
        found.edge.reset();
    }
}

std::optional<FoundSpot> SpotUnderCursor(EditorProgram& program) {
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
    const Object3D& shape = ShownShape(program, ShownObject(scene, object));
    const Mat4 placement = StandingPlacement(ObjectOf(scene, object));
    Mat4 turn;
    Mat4RotationPart(placement, turn);
    Vec3 normal = Transformed(shape.faces[picked.pickedFaceIndex].normal, turn);
    Vec3Normalize(normal);
    const float side = Vec3Dot(normal, ray.end - ray.eye) < 0 ? 1.0f : -1.0f;
    FoundSpot found = {.spot = {picked.grabPoint, normal * side, picked.pickedFaceIndex}};
    const auto& keys = Keys(program).keyStates;
    if (program.shares.Get<ImpostorModes>().spouzeFormMode && (keys['W'] != 0 || keys['X'] != 0)) {
        SnapToRim(program, shape, placement, side, found);
    }
    return found;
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
    for (int i = 0; i < std::ssize(banks.replicateHistory); i++) {
        if (take('2' + i)) {
            SwapReplicate(banks, i);
        }
    }
    if (scaling != 0 || x != 0 || z != 0) {
        RequestFrame(program);
    }
}

// Shift lets copies sink that are fitted to the surface; others get a flat border.
SurfaceCopy CopyOfKeys(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    const ImpostorModes& modes = program.shares.Get<ImpostorModes>();
    const auto& keys = Keys(program).keyStates;
    const HeldKeys held = HeldKeysOf(Keys(program));
    const std::optional<ObjectRef> object = CurrentObject(scene);
    const bool isFitted = held.ctrl || modes.cutMode != 0 || (object && IsFigure(scene, *object));
    return {.sinks = held.shift && isFitted,
            .isFlat = held.shift && !isFitted,
            .follows = modes.spouzeFormMode,
            .reachesFar = keys[Key::LeftShift] != 0,
            .mindsGroup = keys['X'] != 0,
            .cut = static_cast<ReplicateCut>(modes.cutMode),
            .wholePart = keys['C'] != 0};
}

bool IsToolOn(const EditorModes& modes) {
    return modes.poseAddedMode && !modes.poseVegetalMode &&
           modes.placingMode == static_cast<int>(ImpostorMode::SillyImpostors);
}

} // namespace

bool IsSurfacePlacingClick(const MousePass& pass) {
    return IsClick(pass) && IsToolOn(pass.modes) &&
           pass.program.shares.Get<ImpostorModes>().patchMode == 0;
}

PassGoes ApplySurfacePlacingClick(MousePass& pass) {
    if (const std::optional<FoundSpot> found = SpotUnderCursor(pass.program)) {
        const SurfaceCopy copy = CopyOfKeys(pass.program);
        const int cut = static_cast<int>(copy.cut);
        Operation operation = [copy, spot = found->spot](Edit& edit) {
            return PlaceOnSurface(edit, spot, copy);
        };
        if (IsKeyDown(pass, Key::Ctrl) && IsKeyDown(pass, 'D')) {
            operation = [=, face = found->spot.face](Edit& edit) {
                return PatchFaceRegions(edit,
                                        {.onPoint = copy.sinks, .cutMode = cut, .face = face});
            };
        } else if (IsKeyDown(pass, Key::Ctrl)) {
            operation = [=, spot = found->spot](Edit& edit) {
                return FoldOntoSurface(edit, spot, {copy.sinks, cut, copy.wholePart});
            };
        }
        RunEdit(pass.program, CommandId::AddAddedStep, std::move(operation),
                {.refusalAsTip = true});
        CurrentEditor(pass.program).animationPlayState = animationKeysOutdated;
    }
    ConsumeClick(pass);
    return PassGoes::NoFurther;
}

void DrawSurfacePlacing(EditorProgram& program) {
    constexpr int bias = 8;
    constexpr LineStyle rim = {.colour = {0, 0.4f, 1}, .width = 3};
    Edit edit = CurrentEdit(program);
    if (!IsToolOn(CurrentEditor(program).modes) || edit.bench.banks->replicateObject == nullptr) {
        return;
    }
    SurfacePlacingView& view = CurrentEditor(program).shares.Get<SurfacePlacingView>();
    if (program.input.cursorRegion == CursorRegion::Viewport) {
        TakeKeys(program, edit.bench.shares.Get<SurfacePlacing>(), view, *edit.bench.banks);
    }
    const std::optional<FoundSpot> found = SpotUnderCursor(program);
    if (!found || program.shares.Get<ImpostorModes>().patchMode != 0) {
        return;
    }
    const Object3D& shape = *ShapeOfReplicate(edit);
    if (std::exchange(view.madeFrom, shape.changed.Stamp()) != shape.changed.Stamp()) {
        view.buffer = MakePreviewBuffer(program, shape, true);
    }
    SetWorldMatrix(program.device, SurfacePlacement(edit, found->spot, CopyOfKeys(program).sinks));
    SetRenderState(program.device, renderBlend, blendAlpha);
    SetRenderState(program.device, renderDepthBias, bias);
    DrawViewBuffer(program, view.buffer.get());
    ResetViewStates(program.device);

    if (found->corner) {
        DrawCursorRing(program, *found->corner, 6, rim.colour);
    } else if (found->edge) {
        const std::array edge = {SmoothLine{found->edge->first, found->edge->second, rim}};
        DrawSceneLines(program, edge, LineDepth::Ignored);
    }
    const Vec3 colour = {found->corner ? 0.0f : 1.0f, 1, 0};
    DrawCursorRing(program, found->spot.point, 40, colour);
}
