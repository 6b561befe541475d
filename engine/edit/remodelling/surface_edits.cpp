#include "engine/edit/remodelling/surface_edits.h"

#include <algorithm>
#include <utility>

#include "engine/edit/objects/object_motion.h"
#include "engine/edit/remodelling/remodelled_meshes.h"
#include "engine/math/axes.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/cutting/object_cutters.h"
#include "engine/modeller/modelling/raccordable_edges.h"
#include "engine/modeller/modelling/thickness.h"
#include "engine/modeller/modelling/unseen_faces.h"
#include "engine/scene/scene_record.h"

namespace {

// Null: there is none, or several are selected.
Object3D* SingleMesh(SceneRecord& scene) {
    const std::vector<ObjectRef> objects = SingleTarget(scene);
    return objects.empty() ? nullptr : &ObjectOf(scene, objects.front());
}

// Gives the faces that reach above the middle the tag 1. True: some of them cross it.
bool TagUpperFaces(Object3D& object, int axis) {
    bool crosses = false;
    for (ObjectFace& face : object.faces) {
        float lowest = 0, highest = 0;
        for (int corner = 0; corner < 3; corner++) {
            const Vec3 position = Position(object.vertices[Corner(face, corner)]);
            lowest = std::min(lowest, AxisValue(position, axis));
            highest = std::max(highest, AxisValue(position, axis));
        }
        face.tag = highest > TINY_EPSILON ? 1 : 0;
        crosses |= face.tag == 1 && lowest < -TINY_EPSILON;
    }
    return crosses;
}

// Null: nothing lies above the middle. Faces that cross it are cut there, or they would lie over
// their mirror images.
std::unique_ptr<Object3D> TakeUpperHalf(Object3D& object, int axis) {
    if (!TagUpperFaces(object, axis)) {
        return ExtractTaggedFaces(object, 1);
    }
    Vec3 downwards;
    AxisValue(downwards, axis) = -1;
    const std::unique_ptr<Object3D> half = ClipObjectByPlane(object, downwards, 0);
    if (half == nullptr) {
        return nullptr;
    }
    TagUpperFaces(*half, axis);
    return ExtractTaggedFaces(*half, 1);
}

} // namespace

bool ChangeMeshAsSeen(SceneRecord& scene, const std::function<bool(Object3D&)>& change) {
    Object3D* const mesh = SingleMesh(scene);
    if (mesh == nullptr) {
        return false;
    }
    const bool isInsideOut = CullSignOf(scene) < 0;
    if (isInsideOut) {
        TurnFacesRound(*mesh);
    }
    const bool isChanged = change(*mesh);
    if (isInsideOut) {
        TurnFacesRound(*mesh);
    }
    return isChanged;
}

Outcome FlattenBorder(Edit& edit, const FlattenOptions& options, const char* tip) {
    const auto flatten = [&](Object3D& mesh) { return FlattenEdges(mesh, options); };
    return ChangeMeshAsSeen(edit.scene, flatten) ? Done(tip) : NothingToDo();
}

Outcome FlattenBorderOriented(Edit& edit, bool strict) {
    const auto flatten = [&](Object3D& mesh) {
        return FlattenEdgesOriented(mesh, {.strict = strict});
    };
    return ChangeMeshAsSeen(edit.scene, flatten) ? Done("APPLY FLATTEN ORIENTATION")
                                                 : NothingToDo();
}

Outcome MakeBordersRaccordable(Edit& edit) {
    Object3D* const mesh = SingleMesh(edit.scene);
    if (mesh == nullptr) {
        return NothingToDo();
    }
    const char* const reason = MakeEdgesRaccordable(*mesh);
    return reason == nullptr ? Done("ON EDGES RACCORDABLE") : Refused(reason);
}

Outcome SymetrizeObject(Edit& edit, int axis) {
    std::vector<ObjectRef> target = CurrentTarget(edit.scene);
    // The mirrored half would follow the bones of the other one.
    if (Outcome checked = LeaveOutFigures(edit.scene, target, "symetrize"); !IsDone(checked)) {
        return checked;
    }
    const auto symetrize = [axis](Object3D& copy) -> std::unique_ptr<Object3D> {
        std::unique_ptr<Object3D> half = TakeUpperHalf(copy, axis);
        if (half == nullptr) {
            return nullptr;
        }
        Vec3 scale = {1, 1, 1};
        AxisValue(scale, axis) = -1;
        Mat4 mirror;
        Mat4ScaleVec(mirror, scale);
        const std::unique_ptr<Object3D> mirrored = DuplicateObject3D(*half);
        BakeMatricesIntoObject(*mirrored, mirror, mirror);
        InvertFaceOrientation(*mirrored, false);
        for (ObjectFace& face : mirrored->faces) {
            std::swap(face.map[1], face.map[2]);
        }
        MergeObjectInto(*half, mirrored.get());
        ComputeVertexNormals(*half);
        return half;
    };
    return RebuildMeshes(edit, target, ShapeIs::Other, symetrize);
}

Outcome CompleteThicknessOf(Edit& edit, int axis, bool isRounded) {
    const std::string letter(1, "XYZ"[axis]);
    JournalLine(edit, "COMPLETE " + letter + (isRounded ? "" : " PLAIN"));
    const bool isInsideOut = CullSignOf(edit.scene) < 0;
    const Remodel complete = [=](Object3D& copy) {
        if (isInsideOut) {
            TurnFacesRound(copy);
        }
        std::unique_ptr<Object3D> body = CompleteThickness(copy, axis, isRounded);
        if (body != nullptr && isInsideOut) {
            TurnFacesRound(*body);
        }
        return body;
    };
    return RemodelObjects(edit, SingleTarget(edit.scene), ShapeIs::Other, complete,
                          {"COMPLETE THICKNESS /" + letter, "Thickness..."});
}

float CullSignOf(const SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return current && IsStoredInsideOut(scene, *current) ? -1.0f : 1.0f;
}

Outcome DeleteUnseen(Edit& edit, const std::vector<Mat4>& views, bool hasSides,
                     const std::string& tip) {
    const float cullSign = hasSides ? CullSignOf(edit.scene) : 0;
    const auto build = [views, cullSign](Object3D& copy,
                                         JobControl& control) -> std::unique_ptr<Object3D> {
        return DeleteUnseenFaces(copy, views, cullSign, &control) ? DuplicateObject3D(copy)
                                                                  : nullptr;
    };
    return Then(edit,
                RebuildMeshesLater(edit, SingleTarget(edit.scene), ShapeIs::Other, build, "..."),
                [tip](Edit&, const Outcome&) { return Done(tip); });
}

Outcome GetRelativeExterior(Edit& edit) {
    SceneRecord& scene = edit.scene;
    Object3D* const mesh = SingleMesh(scene);
    if (mesh == nullptr || mesh->faces.empty()) {
        return NothingToDo();
    }
    const std::unique_ptr<Object3D> copy = CopySeenFrom(PointNear(*mesh), *mesh);
    MarkExteriorFaces(*copy, CullSignOf(scene));
    for (int i = 0; i < FaceCount(*mesh); i++) {
        mesh->faces[i].mark = copy->faces[i].mark;
    }
    mesh->changed = true;
    scene.faceSelectMode = true;
    scene.vertexSelectMode = false;
    return Done("GET EXTERIOR");
}
