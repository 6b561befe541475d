#include "engine/scene/instance_places.h"

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_record.h"

namespace {

// Where the instance stands. Null: it is none.
std::unique_ptr<Object3D> CopyOfSource(SceneRecord& scene, ObjectRef instance) {
    if (!instance.added || SourceOfInstance(scene, instance.index) < 0) {
        return nullptr;
    }
    std::unique_ptr<Object3D> copy = CopyWholeObject(MeshOf(scene, instance));
    const Object3D& own = *scene.addedObjects[instance.index];
    PutObject(*copy, PlaceOf(own));
    copy->placedByMatrix = own.placedByMatrix;
    copy->placementMatrix = own.placementMatrix;
    copy->placementRotation = own.placementRotation;
    copy->collisionSource = own.collisionSource;
    copy->changed = true;
    return copy;
}

} // namespace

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
    if (std::unique_ptr<Object3D> copy = CopyOfSource(scene, instance)) {
        ReplaceAddedObject(scene, instance.index, std::move(copy));
    }
}

void KeepShownShape(SceneRecord& scene, ObjectRef instance) {
    std::unique_ptr<Object3D> copy = CopyOfSource(scene, instance);
    if (copy == nullptr) {
        return;
    }
    Object3D& own = ObjectOf(scene, instance);
    WriteSourceTag(own.objectText, ""); // it has no source any more
    copy->objectText = RemoveEmptyLines(own.objectText);
    if (own.name != "TAG") { // as scripts name instances; others of this name have no picture
        copy->name = own.name;
    }
    copy->sceneId = own.sceneId;
    if (IsGlass(own) == IsGlass(*copy)) {
        copy->status = own.status;
    }
    copy->status2 = own.status2;
    copy->status3 = own.status3;
    own = std::move(*copy);
    scene.addedStates[instance.index].cloneOcclusion = {};
}
