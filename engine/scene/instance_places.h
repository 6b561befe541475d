#pragma once

// Instances show the mesh of another added object at a place of their own.

#include <memory>

#include "engine/math/vectors.h"
#include "engine/scene/object_ref.h"

struct Object3D;
struct SceneObjects;
struct SceneRecord;

// Takes what lies at the instance to where it would lie at its source. Of objects that are none it
// changes nothing.
Mat4 MotionToSource(const SceneObjects& scene, int addedObject);
Vec3 PointAtSource(const SceneObjects& scene, int addedObject, const Vec3& point);

// The instance becomes a copy of its source, in its own place.
void GiveOwnShape(SceneRecord& scene, ObjectRef instance);
// The same, but its name, text, group and attributes stay.
void KeepShownShape(SceneRecord& scene, ObjectRef instance);
// Like that, with a shape from elsewhere.
void TakeShape(SceneRecord& scene, ObjectRef instance, std::unique_ptr<Object3D> shape);
// For a mesh that goes to another scene, or comes back later: the objects that it names aren't
// there.
void ForgetOtherObjects(Object3D& object);
