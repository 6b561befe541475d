#pragma once

#include <memory>

#include "engine/scene/object_ref.h"

struct Object3D;
struct SceneRecord;
struct Vec3;

// For what is made of a figure's mesh and is none itself: the copy takes the shape of its pose, and
// loses the bones. Copies of other objects stay as they are.
void TakePoseOf(SceneRecord& scene, ObjectRef object, Object3D& copy);
// Such a copy of what one sees of an object. Its calculated vertices count from the point.
std::unique_ptr<Object3D> CopyAsSeenFrom(SceneRecord& scene, ObjectRef object, const Vec3& point);

// For copies of objects that are edited as one sees them, and then take the objects' places:
// EnterPose and LeavePose for figures that bend. Copies of other objects stay as they are.
void EnterPoseOf(SceneRecord& scene, ObjectRef object, Object3D& copy);
void LeavePoseOf(SceneRecord& scene, ObjectRef object, Object3D& edited);
