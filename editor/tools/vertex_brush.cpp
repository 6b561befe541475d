#include "editor/tools/vertex_brush.h"

#include <algorithm>
#include <cmath>

#include "editor/history/undo_history.h"
#include "editor/tools/part_selection.h"
#include "editor/viewport/bone_overlay.h"
#include "editor/viewport/face_overlays.h"
#include "editor/viewport/picking.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/selecting/brush_region.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr float leastRadius = 0.1f, mostRadius = 32;

// The program's share: of which object the neighbours were found.
struct BrushedObject {
    uint64_t stamp = 0;
    bool isHeld = false;
};

// Of its skeleton, else of the temporary nodes; -1: none.
int PaintedBone(const MousePass& pass, ObjectRef object) {
    const ViewportState& view = ViewOf(pass.program);
    return pass.scene.worldSkeletons[object.index] != nullptr ? view.selectedBoneId
                                                              : view.currentBoneId;
}

void SizeByKeys(MousePass& pass, VertexBrushState& brush) {
    constexpr float step = 0.01f, longestFrame = 4;
    const int direction = IsKeyDown(pass, Key::PadAdd) - IsKeyDown(pass, Key::PadSubtract);
    if (direction != 0) {
        const float frames = std::clamp(pass.program.input.frameStepFactor, 0.0f, longestFrame);
        brush.brushRadius =
            std::clamp(brush.brushRadius + static_cast<float>(direction) * step * frames,
                       leastRadius, mostRadius);
        RequestFrame(pass.program);
    }
}

void FindNeighbours(EditorProgram& program, Object3D& mesh) {
    BrushedObject& brushed = program.shares.Get<BrushedObject>();
    if (!std::exchange(brushed.isHeld, true) || brushed.stamp != mesh.changed.Stamp()) {
        BuildFaceNeighboursWelded(mesh);
        brushed.stamp = mesh.changed.Stamp();
    }
}

// Figures are met in their pose: the same point of the face as it is stored.
Vec3 StoredPoint(const Object3D& mesh, const Object3D& shape, int face, const Vec3& point) {
    const std::array<Vec3, 3> seen = FaceCorners(shape, shape.faces[face]);
    const std::array<Vec3, 3> stored = FaceCorners(mesh, mesh.faces[face]);
    Vec3 sum;
    float whole = 0;
    for (int i = 0; i < 3; i++) {
        const float area = Vec3Length(Cross(seen[(i + 1) % 3] - point, seen[(i + 2) % 3] - point));
        sum += stored[i] * area;
        whole += area;
    }
    return whole > 0 ? sum * (1 / whole) : stored[0];
}

BrushRegionOptions RegionOf(MousePass& pass, ObjectRef object, const Picked& picked, float radius) {
    const Object3D& mesh = ObjectOf(std::as_const(pass.scene), object);
    Mat4 toObject, turn;
    Mat4Inverse(toObject, StandingPlacement(mesh));
    Mat4RotationPart(toObject, turn);
    const EditorCamera& camera = CurrentEditor(pass.program).camera;
    const Vec3 centre = StoredPoint(mesh, ShownShape(pass.program, object), picked.pickedFaceIndex,
                                    Transformed(picked.grabPoint, toObject));
    BrushRegionOptions options = {.centre = centre,
                                  .radius = radius,
                                  .side = IsStoredInsideOut(pass.scene, object) ? -1.0f : 1.0f,
                                  .crossesSharpEdges = IsKeyDown(pass, 'X'),
                                  .takesWholeFaces = !IsPaintingWeights(pass.program)};
    if (IsKeyDown(pass, 'W')) {
        options.viewWay = Transformed(camera.cameraTarget - camera.cameraEye, turn);
    }
    if (IsKeyDown(pass, 'Q')) {
        if (const std::unique_ptr<BoundingTreeNode> box = BoxOfSelectedVertices(mesh)) {
            options.mainAxis = box->axes[LongestAxis(*box)];
            DrawBoxOverlay(pass.program, object, *box, {1, 0, 0, 0.5f});
        }
    }
    return options;
}

struct BrushDisc {
    ScreenPoint middle;
    float radius = 0; // pixels
};

void DrawDisc(EditorProgram& program, const BrushDisc& disc, const Vec3& colour) {
    constexpr int pieces = 48;
    Lines rim;
    AddCircle(rim, {disc.middle.x, disc.middle.y, 0}, disc.radius, pieces,
              {.colour = colour, .width = 1.5f});
    DrawScreenLines(program, rim);
}

void SelectVertices(MousePass& pass, Object3D& mesh, const std::vector<int>& vertices) {
    for (const int vertex : vertices) {
        mesh.vertices[vertex].keyFlag = IsKeyDown(pass, 'C') ? 0 : 1;
    }
    mesh.changed = true;
    WriteSelection(pass, TaggedParts::Vertices);
}

void PaintWeights(MousePass& pass, ObjectRef object, const std::vector<int>& vertices,
                  const BrushDisc& disc) {
    constexpr int paintStep = CommandId::PanelStep;
    const int bone = PaintedBone(pass, object);
    if (bone < 0) {
        ShowStatusText(pass.program, "Select a bone first.");
        return;
    }
    RecordUndoStep(pass.program, paintStep);
    Object3D& mesh = ObjectOf(pass.scene, object);
    const Object3D& shape = ShownShape(pass.program, object);
    const Projector project(pass.program.device, StandingPlacement(mesh));
    for (const int vertex : vertices) {
        const ScreenPoint seen = project(Position(shape.vertices[vertex]));
        const float away = std::hypot(seen.x - static_cast<float>(pass.program.input.mouseX),
                                      seen.y - static_cast<float>(pass.program.input.mouseY));
        const float part = std::clamp(away / disc.radius, 0.0f, 1.0f);
        PaintBoneWeight(mesh.vertices[vertex], bone, 1 - part * part * part);
    }
    mesh.changed = true;
    CloseUndoStep(pass.program);
}

} // namespace

// Only figures have weights; the vertices of others keep colours there.
bool IsPaintingWeights(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    return CurrentEditor(program).shares.Get<BoneTools>().paintWeightsMode && object &&
           !object->added &&
           (scene.worldSkeletons[object->index] != nullptr ||
            scene.worldStates[object->index].boneList != nullptr);
}

bool IsVertexBrushOn(const MousePass& pass) {
    const bool selects = IsSelectingVertices(pass) && IsKeyDown(pass, Key::LeftCtrl) &&
                         !IsKeyDown(pass, Key::Space) && !IsKeyDown(pass, Key::Shift) &&
                         !pass.mouse.selectionDragActive;
    const bool isOn = selects || IsPaintingWeights(pass.program);
    if (!isOn) {
        pass.program.shares.Get<BrushedObject>().isHeld = false;
    }
    return isOn;
}

PassGoes ApplyVertexBrush(MousePass& pass) {
    EditorProgram& program = pass.program;
    VertexBrushState& brush = program.shares.Get<VertexBrushState>();
    SizeByKeys(pass, brush);
    if (pass.mouse.buttonHeld && !IsPress(pass)) {
        return PassGoes::On; // a drag that began beside the object
    }
    const ObjectRef object = *CurrentObject(pass.scene);
    const bool isInView =
        program.input.cursorRegion == CursorRegion::Viewport && !program.input.panelMouseCapture;
    const Picked picked =
        isInView ? PickPointUnderCursor(pass.scene, CursorRay(program)) : Picked();
    if (picked.object != object.index || picked.pickedFaceIndex < 0) {
        return PassGoes::On;
    }
    Object3D& mesh = ObjectOf(pass.scene, object);
    FindNeighbours(program, mesh);
    const float radius = brush.brushRadius * CloseUpScale(pass.scene);
    const std::vector<int> vertices =
        FindBrushVertices(mesh, picked.pickedFaceIndex, RegionOf(pass, object, picked, radius));
    const ScreenPoint middle = FindScreenPoint(program.device, picked.grabPoint, {});
    const BrushDisc disc = {middle, std::max(radius * middle.unitSize, 1.0f)};
    DrawDisc(program, disc, {1, IsKeyDown(pass, 'W') ? 0.0f : 1.0f, 0});
    DrawVertices(program, object, vertices, {1, 0, 0});

    if (IsPress(pass)) {
        if (IsPaintingWeights(pass.program)) {
            PaintWeights(pass, object, vertices, disc);
        } else {
            SelectVertices(pass, mesh, vertices);
        }
        pass.mouse.buttonHeld = false; // until the next press, also beside the object
        pass.mouse.toolConsumed = true;
        RequestFrame(program);
    }
    pass.mouse.clickReleased = false;
    return PassGoes::NoFurther;
}
