#include "editor/tools/part_selection.h"

#include <algorithm>
#include <cmath>

#include "editor/history/run_edit.h"
#include "editor/history/selection_lines.h"
#include "editor/tools/selection_regions.h"
#include "editor/viewport/picking.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_overlays.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/meshes/part_edits.h"
#include "engine/edit/meshes/part_tags.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/selecting/edge_loops.h"
#include "engine/modeller/selecting/face_groups.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr float pickRadius = 20.48f; // pixels

// The program's share: the region that is being dragged.
struct PartDrag {
    bool isOn = false;
    double startSeconds = 0;
    SelectionRegion region;
    VertexMarking marking, secondMarking; // of the vertices of the current and the second object
    std::vector<char> savedFaces;         // that were selected when the drag began
    bool isSeparating = false;            // the keys for it are still held
};

bool IsCombining(const MousePass& pass, SelectionCombine combine) {
    switch (combine) {
        case SelectionCombine::Remove:
            return IsKeyDown(pass, 'C') || IsKeyDown(pass, Key::Pad0 + 3);
        case SelectionCombine::Intersect:
            return IsKeyDown(pass, 'F') || IsKeyDown(pass, Key::Pad0 + 6);
        case SelectionCombine::Add:
            return IsKeyDown(pass, 'D') || IsKeyDown(pass, Key::Pad0 + 4);
        default:
            return false;
    }
}

// Of several keys, the one that was pressed first counts until it is released.
SelectionCombine CombineOfKeys(const MousePass& pass,
                               SelectionCombine before = SelectionCombine::Replace) {
    for (const SelectionCombine combine :
         {before, SelectionCombine::Remove, SelectionCombine::Intersect, SelectionCombine::Add}) {
        if (IsCombining(pass, combine)) {
            return combine;
        }
    }
    return SelectionCombine::Replace;
}

Vec2 Pointer(const MousePass& pass) {
    const EditorInput& input = pass.program.input;
    return {static_cast<float>(input.mouseX), static_cast<float>(input.mouseY)};
}

// While S is held, a region selects vertices of the second object, too.
std::optional<ObjectRef> DualObject(const MousePass& pass) {
    const std::optional<ObjectRef> second = SecondObject(pass.scene);
    const bool isMeant = IsKeyDown(pass, 'S') && second && second != CurrentObject(pass.scene) &&
                         !IsInstance(pass.scene, *second);
    return isMeant ? second : std::nullopt;
}

VertexMarking StartMarking(const Object3D& mesh) {
    VertexMarking marking;
    for (const ObjectVertex& vertex : mesh.vertices) {
        marking.savedMarks.push_back(vertex.keyFlag != 0);
    }
    return marking;
}

bool MayStartRegion(const MousePass& pass) {
    return pass.mouse.buttonHeld && IsKeyDown(pass, Key::Space) && CurrentObject(pass.scene);
}

void StartRegion(MousePass& pass, PartDrag& drag) {
    OpenToolStep(pass, CommandId::PanelStep);
    const Object3D& mesh = ObjectOf(pass.scene, *CurrentObject(pass.scene));
    drag = {.isOn = true,
            .startSeconds = pass.program.input.seconds,
            .isSeparating = drag.isSeparating};
    drag.region.start = {static_cast<float>(pass.mouse.pressX),
                         static_cast<float>(pass.mouse.pressY)};
    drag.marking = StartMarking(mesh);
    if (const std::optional<ObjectRef> second = SecondObject(pass.scene)) {
        drag.secondMarking = StartMarking(ObjectOf(pass.scene, *second));
        drag.secondMarking.dualSelectionPass = true;
    }
    for (const ObjectFace& face : mesh.faces) {
        drag.savedFaces.push_back(face.mark != 0);
    }
}

// The region follows the pointer; its shape and what it does follow the keys.
void ExtendRegion(MousePass& pass, PartDrag& drag) {
    drag.marking.combine = drag.secondMarking.combine = CombineOfKeys(pass, drag.marking.combine);
    SelectionRegion& region = drag.region;
    region.shape = RegionShapeOfKeys(Keys(pass.program)).value_or(region.shape);
    region.end = Pointer(pass);
    ExtendLasso(region.lassoPoints, region.end);
}

// Whether the drag goes on. `select` is called with each frame of it, and with its end.
template <typename Select>
bool DragRegion(MousePass& pass, Select select) {
    PartDrag& drag = pass.program.shares.Get<PartDrag>();
    // The mode may have been left, or something have covered the view, since the drag began.
    drag.isOn = drag.isOn && (pass.mouse.buttonHeld || pass.mouse.leftReleaseEdge);
    if (!drag.isOn && !MayStartRegion(pass)) {
        return false;
    }
    if (!drag.isOn) {
        StartRegion(pass, drag);
    }
    ExtendRegion(pass, drag);
    pass.mouse.selectionDragActive = drag.isOn = pass.mouse.buttonHeld;
    select(drag);
    if (drag.isOn) {
        DrawSelectionRegion(pass.program, drag.region);
        DrawRegionName(pass.program, drag.region.shape);
        pass.mouse.clickCountdown = 0;
    } else {
        ConsumeClick(pass);
    }
    return true;
}

// The nearest one on the screen; -1: none is near enough.
int VertexUnderCursor(MousePass& pass, ObjectRef object, float reach) {
    const Object3D& mesh = ShownShape(pass.program, object);
    const Projector project(pass.program.device, StandingPlacement(ObjectOf(pass.scene, object)));
    const Vec2 pointer = Pointer(pass);
    int nearest = -1;
    float distance = reach;
    for (int i = 0; i < VertexCount(mesh); i++) {
        const ScreenPoint seen = project(Position(mesh.vertices[i]));
        const float away = std::hypot(seen.x - pointer.x, seen.y - pointer.y);
        if (seen.distance > 0 && away < distance) {
            nearest = i;
            distance = away;
        }
    }
    return nearest;
}

bool SelectLoopUnderCursor(MousePass& pass, ObjectRef object) {
    constexpr float anyDistance = 1'000'000;
    Object3D& mesh = ObjectOf(pass.scene, object);
    const int vertex = VertexUnderCursor(pass, object, anyDistance);
    if (vertex < 0) {
        return false;
    }
    TransformObjectVertices(mesh);
    const bool isLevel =
        IsKeyDown(pass, Key::Ctrl) && SelectEdgeLoop(mesh, vertex, LoopPlane::Level);
    const bool isUpright =
        IsKeyDown(pass, Key::LeftAlt) && SelectEdgeLoop(mesh, vertex, LoopPlane::Upright);
    return isLevel || isUpright;
}

bool ToggleVertexUnderCursor(MousePass& pass, ObjectRef object) {
    const int vertex = VertexUnderCursor(pass, object, pickRadius);
    if (vertex < 0) {
        return false;
    }
    Object3D& mesh = ObjectOf(pass.scene, object);
    int& flag = mesh.vertices[vertex].keyFlag;
    flag = flag == 0 ? 1 : 0;
    mesh.changed = true;
    return true;
}

// Once for each time that its keys are pressed together.
void SeparateByKeys(MousePass& pass) {
    constexpr int separateStep = 264;
    PartDrag& drag = pass.program.shares.Get<PartDrag>();
    const bool isHeld = IsKeyDown(pass, Key::Pad0 + 4) && IsKeyDown(pass, Key::Shift) &&
                        IsKeyDown(pass, Key::Ctrl) && !pass.mouse.buttonHeld &&
                        !pass.mouse.leftReleaseEdge;
    if (isHeld && !drag.isSeparating) {
        RunEdit(pass.program, separateStep, SeparateSelectedFaces, {.refusalAsTip = true});
    }
    drag.isSeparating = isHeld;
}

// Of the faces that are turned to the eye, those that continue the one on which the drag began
// without a sharp edge. All, if it began on none.
std::vector<char> ContinuousFacesInRegion(MousePass& pass, ObjectRef object,
                                          const SelectionRegion& region) {
    const std::vector<char> taken = FacesInRegion(pass.program, object, region, true);
    const PickRay ray = RayThroughPixel(pass.program, region.start);
    const int first = PickCurrentObjectHits(pass.scene, ray).pickedFaceIndex;
    if (first < 0 || first >= std::ssize(taken)) {
        return taken;
    }
    Object3D& mesh = ObjectOf(pass.scene, object);
    return FindSmoothRegion(mesh, first, IsStoredInsideOut(pass.scene, object) ? -1 : 1, taken);
}

void RestoreFaceSelection(Object3D& mesh, const PartDrag& drag) {
    for (int i = 0; i < FaceCount(mesh); i++) {
        mesh.faces[i].mark = i < std::ssize(drag.savedFaces) && drag.savedFaces[i];
    }
}

void SelectFacesInRegion(MousePass& pass, const PartDrag& drag) {
    const ObjectRef object = *CurrentObject(pass.scene);
    Object3D& mesh = ObjectOf(pass.scene, object);
    const bool isContinuous = pass.modes.continuousFaceSelection && !drag.isOn;
    const std::vector<char> taken =
        (isContinuous ? ContinuousFacesInRegion(pass, object, drag.region)
                      : FacesInRegion(pass.program, object, drag.region));
    const SelectionCombine combine =
        IsKeyDown(pass, Key::LeftAlt) ? SelectionCombine::Remove : drag.marking.combine;
    ParallelFor(FaceCount(mesh), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const bool wasSelected = i < std::ssize(drag.savedFaces) && drag.savedFaces[i];
            const bool isTaken = taken[i] != 0;
            mesh.faces[i].mark = combine == SelectionCombine::Add         ? isTaken || wasSelected
                                 : combine == SelectionCombine::Remove    ? wasSelected && !isTaken
                                 : combine == SelectionCombine::Intersect ? wasSelected && isTaken
                                                                          : isTaken;
        }
    });
}

// The one that most of its corners follow first.
int BoneOfFace(const Object3D& mesh, const ObjectFace& face) {
    const int a = mesh.vertices[face.n0].bones[0], b = mesh.vertices[face.n1].bones[0],
              c = mesh.vertices[face.n2].bones[0];
    return b == c ? b : a;
}

bool FollowsBone(const Object3D& mesh, const ObjectFace& face, int bone) {
    return mesh.vertices[face.n0].bones[0] == bone || mesh.vertices[face.n1].bones[0] == bone ||
           mesh.vertices[face.n2].bones[0] == bone;
}

SelectionCombine CombineOfClick(const MousePass& pass, bool takesBone) {
    const bool shift = IsKeyDown(pass, Key::Shift);
    if (const SelectionCombine combine = CombineOfKeys(pass);
        combine != SelectionCombine::Replace) {
        return combine;
    }
    if (IsKeyDown(pass, Key::Space) && (shift || IsKeyDown(pass, Key::Ctrl))) {
        return SelectionCombine::Remove;
    }
    return shift && !takesBone ? SelectionCombine::Add : SelectionCombine::Replace;
}

// See the header. D adds to the selection, C takes away.
void SelectClickedFace(MousePass& pass, Object3D& mesh, int face) {
    for (ObjectFace& other : mesh.faces) {
        other.tag = 0;
    }
    const int bone = BoneOfFace(mesh, mesh.faces[face]);
    const ObjectRef object = *CurrentObject(pass.scene);
    const bool isFigure = !object.added && pass.scene.worldSkeletons[object.index] != nullptr;
    const bool takesBone =
        IsKeyDown(pass, Key::RightAlt) ||
        (isFigure && IsKeyDown(pass, Key::Shift) && IsKeyDown(pass, Key::LeftCtrl));
    if (takesBone) {
        for (ObjectFace& other : mesh.faces) {
            other.tag = FollowsBone(mesh, other, bone) ? 1 : 0;
        }
    } else if (IsKeyDown(pass, Key::Ctrl)) {
        (IsKeyDown(pass, 'X') ? BuildFaceNeighboursWelded : BuildFaceNeighbours)(mesh);
        TagFacesRecursive(mesh, face, face, 1);
        for (ObjectFace& other : mesh.faces) {
            const bool isLeftOut = IsKeyDown(pass, Key::LeftAlt) && !FollowsBone(mesh, other, bone);
            other.tag = isLeftOut ? 0 : other.tag;
        }
    } else if (IsKeyDown(pass, Key::Shift)) {
        mesh.faces[face].tag = 1;
    } else {
        for (ObjectFace& other : mesh.faces) { // those of the vertices are its shading
            ComputeFaceNormal(other, mesh);
        }
        FloodTagCoplanar(mesh, face, face, 1);
        mesh.faces[face].tag = 1;
    }
    const SelectionCombine combine = CombineOfClick(pass, takesBone);
    for (ObjectFace& other : mesh.faces) {
        const bool isTaken = other.tag != 0;
        other.mark = combine == SelectionCombine::Add      ? isTaken || other.mark != 0
                     : combine == SelectionCombine::Remove ? !isTaken && other.mark != 0
                                                           : isTaken;
        other.tag = 0; // it is stored with the project
    }
    mesh.changed = true;
}

// "TAGS RESET" clears all objects, which no click does.
bool HasOtherMarks(const SceneRecord& scene, const Object3D& current) {
    const auto hasTag = [](const auto& part) { return part.tag != 0; };
    const auto hasMarks = [&](const std::unique_ptr<Object3D>& mesh) {
        return std::ranges::any_of(mesh->faces, hasTag) ||
               (mesh.get() != &current && (HasSelectedFaces(*mesh) || HasSelectedVertices(*mesh)));
    };
    return std::ranges::any_of(scene.worldObjects, hasMarks) ||
           std::ranges::any_of(scene.addedObjects, hasMarks);
}

} // namespace

void WriteSelection(MousePass& pass, TaggedParts parts) {
    WriteObjectSelection(pass.program);
    Edit edit = CurrentEdit(pass.program);
    const std::optional<ObjectRef> current = CurrentObject(pass.scene);
    if (current && !HasOtherMarks(pass.scene, ObjectOf(pass.scene, *current))) {
        JournalLine(edit, "TAGS RESET");
    }
    // It unselects the others of their kind, and what "TAG" selects depends on the mode.
    JournalLine(edit, parts == TaggedParts::Faces ? "SELECTION FACES" : "SELECTION VERTICES");
    JournalSelection(edit, parts, "TAG");
}

bool IsSelectingVertices(const MousePass& pass) {
    return pass.scene.vertexSelectMode && !pass.scene.multiSelectMode &&
           !pass.modes.codeEditorFocus && !pass.modes.codeEditorOpen && CurrentObject(pass.scene);
}

PassGoes ApplyVertexSelectTool(MousePass& pass) {
    SeparateByKeys(pass);
    const ObjectRef object = *CurrentObject(pass.scene);
    const bool isDragged = DragRegion(pass, [&](const PartDrag& drag) {
        MarkVerticesInRegion(pass.program, object, drag.region, drag.marking);
        if (const std::optional<ObjectRef> second = DualObject(pass)) {
            MarkVerticesInRegion(pass.program, *second, drag.region, drag.secondMarking);
            ObjectOf(pass.scene, *second).changed = true;
        }
        if (!drag.isOn) {
            ObjectOf(pass.scene, object).changed = true;
            WriteSelection(pass, TaggedParts::Vertices);
        }
    });
    if (isDragged) {
        return PassGoes::NoFurther;
    }
    if (!IsClick(pass) || !IsKeyDown(pass, Key::Shift)) {
        return PassGoes::On;
    }
    const bool takesLoop = IsKeyDown(pass, Key::Ctrl) || IsKeyDown(pass, Key::LeftAlt);
    if (takesLoop ? SelectLoopUnderCursor(pass, object) : ToggleVertexUnderCursor(pass, object)) {
        WriteSelection(pass, TaggedParts::Vertices);
    }
    ConsumeClick(pass);
    return PassGoes::NoFurther;
}

bool IsSelectingFaces(const MousePass& pass) {
    return pass.scene.faceSelectMode && !pass.scene.multiSelectMode &&
           !pass.modes.codeEditorFocus && !pass.modes.codeEditorOpen && CurrentObject(pass.scene);
}

PassGoes ApplyFaceSelectTool(MousePass& pass) {
    constexpr double shortestDrag = 8 / 60.0; // seconds
    PartDrag& begun = pass.program.shares.Get<PartDrag>();
    // A press and its release at one place are a click, also with the space bar.
    // But a lasso may end where it began.
    const bool isSpaceClick = begun.isOn && pass.mouse.leftReleaseEdge && !IsBeyondTremble(pass) &&
                              begun.region.lassoPoints.size() <= 2;
    if (isSpaceClick) {
        RestoreFaceSelection(ObjectOf(pass.scene, *CurrentObject(pass.scene)), begun);
        begun.isOn = false;
    }
    const bool isDragged = !isSpaceClick && DragRegion(pass, [&](const PartDrag& drag) {
        Object3D& mesh = ObjectOf(pass.scene, *CurrentObject(pass.scene));
        if (drag.isOn) {
            SelectFacesInRegion(pass, drag);
        } else if (pass.program.input.seconds - drag.startSeconds < shortestDrag) {
            RestoreFaceSelection(mesh, drag);
        } else {
            SelectFacesInRegion(pass, drag);
            mesh.changed = true;
            WriteSelection(pass, TaggedParts::Faces);
        }
    });
    if (isDragged) {
        return PassGoes::NoFurther;
    }
    if (!IsClick(pass) && !isSpaceClick) {
        return PassGoes::On;
    }
    const ObjectRef object = *CurrentObject(pass.scene);
    const Picked picked = PickObjectUnderCursor(pass.scene, CursorRay(pass.program),
                                                ShownObjectsFilter(pass.program));
    if (picked.object == object.index && picked.pickedFaceIndex >= 0) {
        if (IsKeyDown(pass, 'W')) {
            const Object3D& mesh = ObjectOf(pass.scene, object);
            ShowStatusText(pass.program,
                           "SELECTED PIVOT " + std::to_string(BoneOfFace(
                                                   mesh, mesh.faces[picked.pickedFaceIndex])));
        }
        SelectClickedFace(pass, ObjectOf(pass.scene, object), picked.pickedFaceIndex);
        WriteSelection(pass, TaggedParts::Faces);
        ConsumeClick(pass);
        return PassGoes::NoFurther;
    }
    return PassGoes::On;
}
