#include "engine/scriptapi/voxels/placed_surfaces.h"

#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/meshes/added_meshes.h"

int AppendShown(const ScriptCall& call, std::unique_ptr<Object3D> mesh) {
    const int object = AppendAdded(call, std::move(mesh));
    if (object >= 0) {
        ShowAdded(call, object, object);
    }
    return object;
}

int AddSurfaceToScene(const ScriptCall& call, const Object3D& surface, const Vec3& position,
                      const Vec3& rotation) {
    std::unique_ptr<Object3D> copy = DuplicateObject3D(surface);
    PutObject(*copy, {position, rotation});
    for (ObjectFace& face : copy->faces) {
        face.nt = static_cast<int16_t>(call.Int(0));
        face.tag = 0;
    }
    const int object = AppendShown(call, std::move(copy));
    if (object >= 0) {
        // Its buffers show bump maps there until the object reflects.
        Object3D& mesh = *CurrentScene(call).addedObjects[object];
        for (ObjectFace& face : mesh.faces) {
            face.nt2 = static_cast<int16_t>(call.Int(1));
        }
        mesh.changed = true;
    }
    return object;
}
