#include "engine/edit/core/targets.h"

#include <algorithm>

#include "engine/mesh/object3d.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

std::optional<ObjectRef> SelectedObject(const SceneRecord& scene, int which) {
    const ObjectRef object = {scene.editTargetAdded, scene.selectedObjectIndex[which]};
    // While plants are edited the numbers are theirs.
    if (scene.vegetalEditMode || !ObjectExists(scene, object)) {
        return std::nullopt;
    }
    return object;
}

} // namespace

std::optional<ObjectRef> CurrentObject(const SceneRecord& scene) {
    return SelectedObject(scene, 0);
}

std::optional<ObjectRef> SecondObject(const SceneRecord& scene) {
    return SelectedObject(scene, 1);
}

std::vector<ObjectRef> Targets(const SceneRecord& scene) {
    return scene.multiSelectMode ? MarkedObjects(scene) : CurrentTarget(scene);
}

std::vector<ObjectRef> CurrentTarget(const SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return current ? std::vector{*current} : std::vector<ObjectRef>();
}

std::vector<ObjectRef> SingleTarget(const SceneRecord& scene) {
    return scene.multiSelectMode ? std::vector<ObjectRef>() : CurrentTarget(scene);
}

std::vector<ObjectRef> MarkedObjects(const SceneRecord& scene) {
    std::vector<ObjectRef> objects = AllObjects(scene, scene.editTargetAdded);
    std::erase_if(objects, [&](ObjectRef object) { return !StateOf(scene, object).selected; });
    return objects;
}

std::vector<ObjectRef> AllObjects(const SceneRecord& scene, bool added) {
    std::vector<ObjectRef> objects;
    for (int i = 0; i < (added ? AddedObjectCount(scene) : WorldObjectCount(scene)); i++) {
        objects.push_back({added, i});
    }
    return objects;
}

void MakeCurrent(SceneRecord& scene, ObjectRef object) {
    const std::optional<ObjectRef> before = CurrentObject(scene);
    if (before == object) {
        return;
    }
    const bool isSameTable = before && before->added == object.added;
    scene.selectedObjectIndex = {object.index, isSameTable ? before->index : -1};
    scene.editTargetAdded = object.added;
    scene.vegetalEditMode = false;
}

void ClearObjectMarks(SceneRecord& scene) {
    for (SceneObjectState& state : scene.worldStates) {
        state.selected = false;
    }
    for (SceneObjectState& state : scene.addedStates) {
        state.selected = false;
    }
}

bool HasSelectedFaces(const Object3D& mesh) {
    return std::ranges::any_of(mesh.faces, [](const ObjectFace& face) { return face.mark != 0; });
}

bool HasSelectedVertices(const Object3D& mesh) {
    return std::ranges::any_of(mesh.vertices,
                               [](const ObjectVertex& vertex) { return vertex.keyFlag != 0; });
}

bool HasOnlyPoints(const Object3D& mesh) {
    return mesh.faces.empty() && !mesh.vertices.empty() && !mesh.swapped;
}

int CopyFaceMarksToTags(Object3D& mesh) {
    int selected = 0;
    for (ObjectFace& face : mesh.faces) {
        face.tag = face.mark;
        selected += face.mark != 0 ? 1 : 0;
    }
    return selected;
}

void ReplaceMesh(SceneRecord& scene, ObjectRef object, std::unique_ptr<Object3D> mesh,
                 ShapeIs shape) {
    Object3D& old = ObjectOf(scene, object);
    CopyObjectHeader(*mesh, old);
    PutObjectWhere(*mesh, old); // also if a script has scaled it
    KeepSeamsSmooth(*mesh, RememberSurface(old));
    mesh->impostorIndex = old.impostorIndex; // what its text says, which is read again only later
    if (mesh->lod == nullptr) {
        mesh->lod = std::move(old.lod);
    }
    if (shape == ShapeIs::Same && mesh->booleanSource == nullptr) {
        mesh->booleanSource = std::move(old.booleanSource);
    }
    mesh->changed = true;
    if (object.added) {
        ReplaceAddedObject(scene, object.index, std::move(mesh));
    } else {
        ReplaceWorldObject(scene, object.index, std::move(mesh));
    }
}

std::optional<ObjectRef> AddNewObject(SceneRecord& scene, bool added,
                                      std::unique_ptr<Object3D> mesh) {
    mesh->sceneId = scene.currentGroup;
    mesh->changed = true;
    const bool hadCurrent = CurrentObject(scene).has_value();
    const int index =
        added ? AddAddedObject(scene, std::move(mesh)) : AddWorldObject(scene, std::move(mesh));
    if (index < 0) {
        return std::nullopt;
    }
    scene.sceneLoaded = true;
    if (!hadCurrent) {
        scene.selectedObjectIndex = {-1, -1}; // a number without an object may be the new one's
    }
    MakeCurrent(scene, {added, index});
    return ObjectRef{added, index};
}
