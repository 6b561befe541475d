#pragma once

// Instances: added objects that show the shape of another one, their source. Their own mesh is a
// small box that nobody sees, so an edit of nothing but that is refused.

#include <memory>
#include <string_view>
#include <vector>

#include "engine/edit/core/outcome.h"
#include "engine/scene/instance_places.h"

struct Object3D;
struct SceneRecord;

constexpr std::string_view instanceMessage =
    "This object is an instance: it shows the shape of another one. Change that one, or use "
    "\"Restore Impostors\" first.";

bool IsInstance(const SceneRecord& scene, ObjectRef object);
// False for an empty list.
bool AreAllInstances(const SceneRecord& scene, const std::vector<ObjectRef>& objects);

// For whatever changes or selects faces and vertices without ChangeMeshes and the like (edit.h):
// Done when one of the objects has a mesh of its own, else the refusal for the user.
Outcome CheckOwnMeshes(const SceneRecord& scene, const std::vector<ObjectRef>& objects);

// A copy of what is seen of the object, in the object's place, for operations that only look at an
// object.
std::unique_ptr<Object3D> CopyOfShown(SceneRecord& scene, ObjectRef object);
