#include "engine/edit/core/instances.h"

#include <algorithm>

#include "engine/animation/keyframe_track.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

bool IsInstance(const SceneRecord& scene, ObjectRef object) {
    return object.added && SourceOfInstance(scene, object.index) >= 0;
}

bool AreAllInstances(const SceneRecord& scene, const std::vector<ObjectRef>& objects) {
    return !objects.empty() && std::ranges::all_of(objects, [&](ObjectRef object) {
        return IsInstance(scene, object);
    });
}

Outcome CheckOwnMeshes(const SceneRecord& scene, const std::vector<ObjectRef>& objects) {
    if (AreAllInstances(scene, objects)) {
        return Refused(instanceMessage);
    }
    return objects.empty() ? NothingToDo() : Done();
}

std::unique_ptr<Object3D> CopyOfShown(SceneRecord& scene, ObjectRef object) {
    std::unique_ptr<Object3D> copy = DuplicateObject3D(MeshOf(scene, object));
    PutObject(*copy, PlaceOf(ObjectOf(scene, object)));
    return copy;
}
