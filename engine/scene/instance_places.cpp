#include "engine/scene/instance_places.h"

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

Mat4 MotionToSource(const SceneObjects& scene, int addedObject) {
    Mat4 fromInstance, motion;
    if (const int source = SourceOfInstance(scene, addedObject); source >= 0) {
        Mat4Inverse(fromInstance, StandingPlacement(*scene.addedObjects[addedObject]));
        Mat4Multiply(motion, fromInstance, StandingPlacement(*scene.addedObjects[source]));
    }
    return motion;
}

Vec3 PointAtSource(const SceneObjects& scene, int addedObject, const Vec3& point) {
    return Transformed(point, MotionToSource(scene, addedObject));
}

void GiveOwnShape(SceneRecord& scene, ObjectRef instance) {
    const int source = instance.added ? SourceOfInstance(scene, instance.index) : -1;
    if (source < 0) {
        return;
    }
    std::unique_ptr<Object3D> copy = CopyWholeObject(*scene.addedObjects[source]);
    PutObjectWhere(*copy, *scene.addedObjects[instance.index]);
    copy->changed = true;
    ReplaceAddedObject(scene, instance.index, std::move(copy));
}

void KeepShownShape(SceneRecord& scene, ObjectRef instance) {
    const int source = instance.added ? SourceOfInstance(scene, instance.index) : -1;
    if (source >= 0) {
        TakeShape(scene, instance, CopyWholeObject(*scene.addedObjects[source]));
    }
}

void TakeShape(SceneRecord& scene, ObjectRef instance, std::unique_ptr<Object3D> shape) {
    const Object3D& own = ObjectOf(scene, instance);
    shape->name = own.name;
    shape->objectText = own.objectText;
    WriteSourceTag(shape->objectText, ""); // it has no source any more
    shape->objectText = RemoveEmptyLines(shape->objectText);
    shape->sceneId = own.sceneId;
    shape->status = own.status;
    shape->status2 = own.status2;
    shape->status3 = own.status3;
    PutObject(*shape, PlaceOf(own));
    shape->changed = true;
    ReplaceAddedObject(scene, instance.index, std::move(shape));
}
