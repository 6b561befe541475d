#include "engine/scene/instance_places.h"

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_record.h"

namespace {

// Where the object stands that it will replace.
void PutInPlaceOf(Object3D& mesh, const Object3D& own) {
    PutObject(mesh, PlaceOf(own));
    mesh.placedByMatrix = own.placedByMatrix;
    mesh.placementMatrix = own.placementMatrix;
    mesh.placementRotation = own.placementRotation;
    mesh.impostorIndex = -1;
    mesh.collisionSource = own.collisionSource;
    mesh.changed = true;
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
    if (ShownObject(scene, instance) != instance) {
        std::unique_ptr<Object3D> copy = CopyWholeObject(MeshOf(scene, instance));
        PutInPlaceOf(*copy, ObjectOf(scene, instance));
        ReplaceAddedObject(scene, instance.index, std::move(copy));
    }
}

void KeepShownShape(SceneRecord& scene, ObjectRef instance) {
    if (ShownObject(scene, instance) != instance) {
        TakeShape(scene, instance, CopyWholeObject(MeshOf(scene, instance)));
    }
}

void TakeShape(SceneRecord& scene, ObjectRef instance, std::unique_ptr<Object3D> shape) {
    Object3D& own = ObjectOf(scene, instance);
    if (own.name != "TAG") { // as scripts name instances; others of this name have no picture
        shape->name = own.name;
    }
    shape->objectText = TextWithoutSource(own.objectText);
    shape->sceneId = own.sceneId;
    if (IsGlass(own) == IsGlass(*shape)) {
        shape->status = own.status;
    }
    shape->status2 = own.status2;
    shape->status3 = own.status3;
    PutInPlaceOf(*shape, own);
    own = std::move(*shape); // its body goes on, and its buffers until the new shape has some
    scene.addedStates[instance.index].cloneOcclusion = {};
}

void ForgetOtherObjects(Object3D& object) {
    object.impostorIndex = object.collisionSource = object.worldIndex = -1;
}
