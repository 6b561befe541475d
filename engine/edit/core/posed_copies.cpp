#include "engine/edit/core/posed_copies.h"

#include "engine/animation/posed_vertices.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/skinned_vertices.h"

void TakePoseOf(SceneRecord& scene, ObjectRef object, Object3D& copy) {
    if (SkeletonOf(scene, object) == nullptr) {
        return;
    }
    if (Skeleton* skeleton = BendingSkeleton(scene, object)) {
        MoveIntoPose(copy, *skeleton);
        ComputeVertexNormals(copy);
    }
    for (ObjectVertex& vertex : copy.vertices) {
        DropBones(vertex, {1, 1, 1, 1});
    }
}

std::unique_ptr<Object3D> CopyAsSeenFrom(SceneRecord& scene, ObjectRef object, const Vec3& point) {
    std::unique_ptr<Object3D> ground = DuplicateObject3D(ObjectOf(scene, object));
    TakePoseOf(scene, object, *ground);
    StandAbout(*ground, point);
    TransformObjectVertices(*ground);
    return ground;
}

void EnterPoseOf(SceneRecord& scene, ObjectRef object, Object3D& copy) {
    if (Skeleton* skeleton = BendingSkeleton(scene, object)) {
        EnterPose(copy, *skeleton);
    }
}

void LeavePoseOf(SceneRecord& scene, ObjectRef object, Object3D& edited) {
    if (Skeleton* skeleton = BendingSkeleton(scene, object)) {
        LeavePose(edited, *skeleton);
    }
}
