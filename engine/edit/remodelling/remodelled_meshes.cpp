#include "engine/edit/remodelling/remodelled_meshes.h"

#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"

std::unique_ptr<Object3D> RemodelSelectedFaces(const Object3D& mesh, const Remodel& remodel) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(mesh);
    for (ObjectFace& face : copy->faces) {
        face.tag = face.mark != 0 ? 1 : 0;
    }
    std::unique_ptr<Object3D> rest = ExtractTaggedFaces(*copy, 0);
    const std::unique_ptr<Object3D> selected = ExtractTaggedFaces(*copy, 1);
    Object3D& part = rest != nullptr && selected != nullptr ? *selected : *copy;
    ClearMeshSelection(part);
    std::unique_ptr<Object3D> result = remodel(part);
    if (result == nullptr || &part == copy.get()) {
        return result;
    }
    MergeObjectInto(*rest, result.get());
    return rest;
}

Outcome RemodelObjects(Edit& edit, const std::vector<ObjectRef>& objects, ShapeIs shape,
                       const Remodel& remodel, const RemodelTexts& texts) {
    const auto build = [remodel](Object3D& copy, JobControl&) -> std::unique_ptr<Object3D> {
        std::unique_ptr<Object3D> result = remodel(copy);
        if (result == nullptr || result->faces.empty()) {
            return nullptr;
        }
        ClearMeshSelection(*result);
        return result;
    };
    return Then(edit,
                RebuildMeshesLater(edit, objects, shape, build,
                                   texts.caption.empty() ? texts.tip + "..." : texts.caption),
                [tip = texts.tip](Edit&, const Outcome&) { return Done(tip); });
}

void ClearMeshSelection(Object3D& mesh) {
    for (ObjectFace& face : mesh.faces) {
        face.tag = face.mark = 0;
    }
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.keyFlag = 0;
    }
}
