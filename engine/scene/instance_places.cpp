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
    if (!instance.added || SourceOfInstance(scene, instance.index) < 0) {
        return;
    }
    ObjectBasics own = ObjectOf(scene, instance);
    GiveOwnShape(scene, instance);
    Object3D& mesh = ObjectOf(scene, instance);
    WriteSourceTag(own.objectText, ""); // it has no source any more
    mesh.name = own.name;
    mesh.objectText = RemoveEmptyLines(own.objectText);
    mesh.sceneId = own.sceneId;
    mesh.status = own.status;
    mesh.status2 = own.status2;
    mesh.status3 = own.status3;
}
