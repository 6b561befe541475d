#include "engine/edit/objects/face_references.h"

#include "engine/edit/core/fixed_messages.h"
#include "engine/mesh/mirror_planes.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/scene/scene_record.h"

namespace {

void ClearReferences(Object3D& mesh) {
    for (ObjectFace& face : mesh.faces) {
        face.ref = 0;
    }
}

} // namespace

Outcome SetTextureReferences(Edit& edit, int texture) {
    if (texture < 0 || texture >= textureSlotCount) {
        return Refused(badParametersMessage);
    }
    JournalCommandInt(edit, "FACES SETTEXREF", texture);
    bool isDone = false;
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(edit.scene, added)) {
            Object3D& mesh = ObjectOf(edit.scene, object);
            bool isChanged = false;
            for (ObjectFace& face : mesh.faces) {
                if (face.nt == texture && face.ref != 1) {
                    face.ref = 1;
                    isChanged = true;
                }
            }
            if (isChanged) {
                CheckPlanesRole(mesh);
                mesh.changed = isDone = true;
            }
        }
    }
    return isDone ? Done() : NothingToDo();
}

Outcome ResetFaceReferences(Edit& edit) {
    JournalLine(edit, "REFLECTION RESET");
    return ChangeMeshes(edit, Targets(edit.scene), ClearReferences);
}

Outcome ResetReflectionPlanes(Edit& edit) {
    if (edit.scene.editTargetAdded) {
        return NothingToDo();
    }
    return ChangeMeshes(edit, Targets(edit.scene), [](Object3D& mesh) {
        mesh.planeCount = 0;
        mesh.planesRole = planesUnknown;
        mesh.planes = {};
        ClearReferences(mesh);
    });
}

Outcome ResetFacesAndColours(Edit& edit, bool wholeTable) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> objects =
        wholeTable ? AllObjects(scene, scene.editTargetAdded) : CurrentTarget(scene);
    for (const ObjectRef object : objects) {
        Object3D& mesh = ObjectOf(scene, object);
        ClearReferences(mesh);
        for (ObjectVertex& vertex : mesh.vertices) {
            if (SkeletonOf(scene, object) == nullptr) {
                DropBones(vertex, {1, 1, 1, 1}); // a former figure may have left some
            }
        }
        mesh.changed = true;
    }
    return objects.empty() ? NothingToDo() : Done();
}
