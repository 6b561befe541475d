#include "engine/edit/files/outer_meshes.h"

#include "engine/animation/keyframe_track.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/instance_places.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

std::unique_ptr<Object3D> CopyOuterMesh(SceneRecord& scene, ObjectRef object) {
    const Object3D& shown = MeshOf(scene, object);
    std::unique_ptr<Object3D> copy =
        IsStoredInsideOut(scene, object) ? DuplicateObjectFlipped(shown) : DuplicateObject3D(shown);
    copy->name = ObjectOf(scene, object).name;
    ForgetOtherObjects(*copy);
    PutObject(*copy, PlaceOf(ObjectOf(scene, object)));
    return copy;
}

void ShowVertexKey(Object3D& mesh, int key) {
    if (key < 0 || key >= KeyCount(mesh)) {
        return;
    }
    for (int i = 0; i < VertexCount(mesh); i++) {
        SetPosition(mesh.vertices[i], mesh.keys[key].vertices[i].position);
        mesh.vertices[i].normal = mesh.keys[key].vertices[i].normal;
    }
    mesh.changed = true;
}
