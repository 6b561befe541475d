#include "engine/scene/scene_objects.h"

#include "engine/mesh/object3d.h"

int SourceOfInstance(const SceneObjects& scene, int object) {
    const int source = scene.addedObjects[object]->impostorIndex;
    return source >= 0 && source < AddedObjectCount(scene) && source != object ? source : -1;
}

ObjectRef ShownObject(const SceneObjects& scene, ObjectRef object) {
    const int source = object.added ? SourceOfInstance(scene, object.index) : -1;
    return source < 0 ? object : ObjectRef{true, source};
}

bool IsStoredInsideOut(const SceneObjects& scene, ObjectRef object) {
    return !object.added &&
           IsStoredInsideOut(ObjectOf(scene, object).status, SkeletonOf(scene, object) != nullptr);
}
