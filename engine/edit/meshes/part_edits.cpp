#include "engine/edit/meshes/part_edits.h"

#include <algorithm>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/objects/naming.h"
#include "engine/image/slot_pictures.h"
#include "engine/image/texture_texels.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/mirror_planes.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/joining/border_bands.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/modeller/modelling/part_copies.h"
#include "engine/scene/scene_record.h"
#include "platform/jobs/jobs.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

// Null: vertices aren't selected, or there is no object. Refuse with selectVerticesMessage.
Object3D* MeshWithVertices(Edit& edit) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    return edit.scene.vertexSelectMode && current &&
                   HasSelectedVertices(ObjectOf(edit.scene, *current))
               ? &ObjectOf(edit.scene, *current)
               : nullptr;
}

Outcome EditVertices(Edit& edit, std::string_view line, bool (*change)(Object3D&),
                     std::string_view tip = {}) {
    Object3D* mesh = MeshWithVertices(edit);
    if (mesh == nullptr || !change(*mesh)) {
        return Refused(selectVerticesMessage);
    }
    if (!line.empty()) {
        JournalLine(edit, line);
    }
    return Done(tip);
}

// All that the selected vertices have, divided by their number.
struct VertexMean {
    int count = 0;
    Vec3 position;
    Vec2 map;
    std::array<float, 4> weights = {};
};

VertexMean MeanOfSelected(const Object3D& mesh) {
    VertexMean mean;
    for (const ObjectVertex& vertex : mesh.vertices) {
        mean.count += vertex.keyFlag != 0 ? 1 : 0;
    }
    const float part = 1 / static_cast<float>(std::max(mean.count, 1));
    for (const ObjectVertex& vertex : mesh.vertices) {
        if (vertex.keyFlag == 0) {
            continue;
        }
        mean.position += Position(vertex) * part;
        mean.map = mean.map + Vec2{vertex.u, vertex.v} * part;
        for (size_t i = 0; i < mean.weights.size(); i++) {
            mean.weights[i] += vertex.weights[i] * part;
        }
    }
    return mean;
}

// In each key to the middle that the selected vertices have there.
void MoveKeysToMiddle(Object3D& mesh, int count) {
    for (VertexKey& key : mesh.keys) {
        Vec3 middle;
        for (int i = 0; i < VertexCount(mesh); i++) {
            middle += mesh.vertices[i].keyFlag != 0
                          ? key.vertices[i].position * (1 / static_cast<float>(count))
                          : Vec3();
        }
        for (int i = 0; i < VertexCount(mesh); i++) {
            if (mesh.vertices[i].keyFlag != 0) {
                key.vertices[i].position = middle;
            }
        }
    }
}

// False: none is selected, or all are.
bool MoveToMiddle(Object3D& mesh, bool movesMap) {
    const VertexMean mean = MeanOfSelected(mesh);
    if (mean.count == 0 || mean.count == VertexCount(mesh)) {
        return false;
    }
    for (ObjectVertex& vertex : mesh.vertices) {
        if (vertex.keyFlag != 0) {
            SetPosition(vertex, mean.position);
            vertex.u = movesMap ? mean.map.x : vertex.u;
            vertex.v = movesMap ? mean.map.y : vertex.v;
        }
    }
    MoveKeysToMiddle(mesh, mean.count);
    ComputeNormalsKeepingSeams(mesh);
    mesh.changed = true;
    return true;
}

void MergePoints(Object3D& mesh) {
    const VertexMean mean = MeanOfSelected(mesh);
    const auto isSelected = [](const ObjectVertex& vertex) { return vertex.keyFlag != 0; };
    std::vector<int> kept;
    MoveKeysToMiddle(mesh, mean.count);
    const auto first = std::ranges::find_if(mesh.vertices, isSelected);
    SetPosition(*first, mean.position);
    first->weights = mean.weights;
    first->keyFlag = 0;
    for (int i = 0; i < VertexCount(mesh); i++) {
        if (!isSelected(mesh.vertices[i])) {
            kept.push_back(i);
        }
    }
    KeepVertices(mesh, kept);
}

Outcome AddBridge(Edit& edit, const Object3D& mesh, bool added) {
    Mesh bridge = BridgeSelectedBorderLoops(mesh);
    if (bridge == nullptr) {
        bridge = BridgeSelectedBorderChains(mesh);
    }
    if (bridge == nullptr) {
        return Refused(selectVerticesMessage);
    }
    CopyObjectHeader(*bridge, mesh);
    if (!AddNewObject(edit.scene, added, std::move(bridge))) {
        return TooManyObjects(added);
    }
    KeepSourcesOfInstances(edit.scene); // the bridge has the object's name
    return Done();
}

// ---- Faces

// The current object, outside a multiple selection. Its faces' tags are 1 where they are selected.
Outcome RebuildFromFaces(Edit& edit, std::string_view line, ShapeIs shape,
                         const LongMeshBuilder& build, std::string_view tip) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    if (!HasSelectedFaces(ObjectOf(edit.scene, target.front()))) {
        return Refused(selectFacesMessage);
    }
    if (!line.empty()) {
        JournalLine(edit, line);
    }
    const auto buildTagged = [build](Object3D& mesh, JobControl& control) {
        for (ObjectFace& face : mesh.faces) {
            face.tag = face.mark != 0 ? 1 : 0;
        }
        return build(mesh, control);
    };
    return Then(edit,
                RebuildMeshesLater(edit, target, shape, buildTagged, std::string(tip) + "..."),
                [tip](Edit&, const Outcome&) { return Done(tip); });
}

Outcome EditFaces(Edit& edit, std::string_view line, bool (*change)(Object3D&),
                  std::string_view tip = {}) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    if (!change(ObjectOf(edit.scene, target.front()))) {
        return Refused(selectFacesMessage);
    }
    if (!line.empty()) {
        JournalLine(edit, line);
    }
    return Done(tip);
}

// Whether nothing can be seen at the corners and the middle.
bool IsUnseen(const ImageBuffer& picture, const MapTriangle& map) {
    constexpr int alphaLimit = 16, alphaByte = 3;
    if (picture.pixels.empty()) {
        return false;
    }
    const Vec2 middle = (map[0] + map[1] + map[2]) * (1.0f / 3);
    return std::ranges::all_of(std::array{map[0], map[1], map[2], middle}, [&](Vec2 place) {
        return TexelAt(picture, place)[alphaByte] < alphaLimit;
    });
}

// Flat parts get as few faces as their new outline needs, and share their vertices again.
Mesh CleanAfterTessellation(const Object3D& mesh) {
    return MergeCloseVerticesDefault(*WeldAndCleanFaces(mesh));
}

int64_t CountSelectedFaces(const Object3D& mesh) {
    return std::ranges::count_if(mesh.faces, [](const ObjectFace& face) { return face.mark != 0; });
}

// Divides all faces and leaves out what can't be seen of them. Null: nothing can.
Mesh DivideAndCutOut(Mesh mesh, int passes, SlotPictures& pictures, const JobControl& control) {
    constexpr int seen = 1;
    for (int i = 0; i < passes && !control.cancelled; i++) {
        mesh = Tesselate(*mesh);
    }
    for (ObjectFace& face : mesh->faces) {
        face.tag = IsUnseen(pictures[face.nt], VertexMaps(*mesh, face)) ? 0 : seen;
    }
    return ExtractTaggedFaces(*mesh, seen);
}

// Divides the faces whose tag isn't 0 and leaves out what can't be seen of them. Null: nothing
// would be left.
Mesh CutOutUnseen(Object3D& mesh, int passes, SlotPictures& pictures, JobControl& control) {
    constexpr int fineFacesAtATime = 1 << 18; // all of them could take GBs
    const int portionSize = fineFacesAtATime >> (2 * passes);
    int selectedCount = 0;
    for (ObjectFace& face : mesh.faces) {
        if (face.tag != 0) {
            face.tag = 1 + selectedCount++ / portionSize;
        }
    }
    const int portionCount = (selectedCount + portionSize - 1) / portionSize;

    Mesh seen;
    for (int portion = 1; portion <= portionCount && !control.cancelled; portion++) {
        Mesh part = DivideAndCutOut(ExtractTaggedFaces(mesh, portion), passes, pictures, control);
        if (part != nullptr && portionCount > 1 && !control.cancelled) {
            part = CleanFaces(*part, true);
        }
        if (seen == nullptr) {
            seen = std::move(part);
        } else {
            MergeObjectInto(*seen, part.get());
        }
        control.progress = static_cast<float>(portion) / static_cast<float>(portionCount + 1);
    }
    if (control.cancelled) {
        return nullptr;
    }
    Mesh rest = ExtractTaggedFaces(mesh, 0);
    if (seen != nullptr) {
        Mesh cleaned = CleanAfterTessellation(*seen);
        if (rest == nullptr) {
            rest = std::move(cleaned);
        } else {
            MergeObjectInto(*rest, cleaned.get());
        }
    }
    for (size_t i = 0; rest != nullptr && i < rest->faces.size(); i++) {
        rest->faces[i].tag = rest->faces[i].mark = 0;
    }
    return rest;
}

} // namespace

Outcome MergeVerticesToSingle(Edit& edit, const MergeOptions& options) {
    Object3D* mesh = MeshWithVertices(edit);
    if (mesh == nullptr) {
        return Refused(selectVerticesMessage);
    }
    JournalLine(edit, std::string("VERTICES MERGE SINGLE") + (options.keepsMap ? " SHIFT" : "") +
                          (options.bridges ? " CONTROL" : ""));
    const ObjectRef object = *CurrentObject(edit.scene);
    if (mesh->faces.empty()) {
        MergePoints(*mesh);
        return Done();
    }
    if (options.bridges) {
        return AddBridge(edit, *mesh, object.added);
    }
    if (!MoveToMiddle(*mesh, !options.keepsMap)) {
        return Refused(selectVerticesMessage);
    }
    return RebuildMeshes(edit, {object}, ShapeIs::Other, [](Object3D& copy) {
        for (ObjectFace& face : copy.faces) {
            face.mark = 0; // else only the selected ones are welded
        }
        return MergeCloseVerticesWith(copy, TINY_EPSILON, TINY_EPSILON);
    });
}

Outcome CloseSelectedVertices(Edit& edit, bool movesMap) {
    Object3D* mesh = MeshWithVertices(edit);
    return mesh != nullptr && MoveToMiddle(*mesh, movesMap) ? Done()
                                                            : Refused(selectVerticesMessage);
}

Outcome SplitSelectedEdges(Edit& edit) {
    if (MeshWithVertices(edit) == nullptr) {
        return Refused(selectVerticesMessage);
    }
    JournalLine(edit, "VERTICES SPLIT");
    return RebuildMeshes(edit, CurrentTarget(edit.scene), ShapeIs::Same, [](Object3D& copy) {
        for (ObjectVertex& vertex : copy.vertices) {
            vertex.tag = vertex.keyFlag;
        }
        return TesselateTaggedVertices(copy);
    });
}

Outcome DuplicateVertices(Edit& edit) {
    return EditVertices(edit, "VERTICES DUPLICATE", DuplicateSelectedVertices);
}

Outcome DoubleVertices(Edit& edit) {
    return EditVertices(edit, {}, DoubleSelectedVertices);
}

Outcome DispatchVertices(Edit& edit) {
    return edit.scene.multiSelectMode
               ? NothingToDo()
               : EditVertices(edit, "DISPATCHVERTICES", DispatchSelectedVertices);
}

Outcome SeparateSelectedFaces(Edit& edit) {
    return EditVertices(edit, {}, DetachFullySelectedFaces, "DETACH VERTICES");
}

Outcome DuplicateFaces(Edit& edit) {
    return EditFaces(edit, {}, DuplicateSelectedFaces, "DUPLICATE FACES");
}

Outcome DoubleFaces(Edit& edit) {
    return EditFaces(edit, "DOUBLE", DoubleSelectedFaces);
}

Outcome AlphaTessellateFaces(Edit& edit, bool high) {
    // What bones or keys bend keeps all its small faces: a million of them take 2 GB.
    constexpr int64_t maximumFaces = 10'000'000, maximumBentFaces = 1 << 20;
    const int passes = high ? 4 : 3;
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (!target.empty()) {
        const Object3D& mesh = ObjectOf(edit.scene, target.front());
        const bool isBent = !mesh.keys.empty() || SkeletonOf(edit.scene, target.front()) != nullptr;
        if (CountSelectedFaces(mesh) << (2 * passes) > (isBent ? maximumBentFaces : maximumFaces)) {
            return TooManyFaces();
        }
    }
    const auto build = [passes, textures = std::make_shared<const SceneTextures>(edit.scene)](
                           Object3D& mesh, JobControl& control) {
        SlotPictures pictures(*textures);
        return CutOutUnseen(mesh, passes, pictures, control);
    };
    return RebuildFromFaces(edit, high ? "ALPHATESSHIGH" : "ALPHATESS", ShapeIs::Other, build,
                            "ALPHA TESS FACE(S)");
}

Outcome DissociateGroup(Edit& edit) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, target.front());
    if (!mesh.keys.empty()) {
        return Refused("Cannot apply to morph object.");
    }
    if (!HasSelectedFaces(mesh)) {
        return Refused("You must select a group of Faces.");
    }
    for (ObjectFace& face : mesh.faces) {
        face.tag = face.mark != 0 ? 1 : 0;
    }
    SeparateTaggedFaces(mesh);
    mesh.changed = true;
    return Done("SMOOTHING GROUP");
}

Outcome MergeGroup(Edit& edit) {
    constexpr float anyMapDistance = 100;
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!edit.scene.faceSelectMode || !current || !ObjectOf(edit.scene, *current).keys.empty()) {
        return NothingToDo();
    }
    return RebuildFromFaces(
        edit, {}, ShapeIs::Same,
        [](Object3D& mesh, JobControl&) {
            return MergeCloseVertices(mesh, TINY_EPSILON, anyMapDistance, true);
        },
        "MERGE GROUP");
}

Outcome SetTransparencyOfFaces(Edit& edit) {
    JournalLine(edit, "FACES SETREF");
    return ChangeMeshes(edit, CurrentTarget(edit.scene), [](Object3D& mesh) {
        for (ObjectFace& face : mesh.faces) {
            face.ref = face.mark == 1 ? 1 : face.ref;
        }
        CheckPlanesRole(mesh);
    });
}

Outcome RemoveDanglingFaces(Edit& edit, bool untilNone) {
    return ChangeMeshes(
        edit, SingleTarget(edit.scene),
        [&](Object3D& mesh) {
            while (RemoveDanglingFaces(mesh) && untilNone) {
            }
        },
        untilNone ? "DELETE DOUBLE EDGES FULL" : "DELETE DOUBLE EDGES");
}
