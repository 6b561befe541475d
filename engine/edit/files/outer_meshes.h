#pragma once

// Model files hold faces that run as they are seen. The scene doesn't always (IsStoredInsideOut),
// and instances show the faces of another object.

#include <memory>

#include "engine/scene/object_ref.h"

struct Object3D;
struct SceneRecord;

// A copy with the object's name and place, and the faces as they are seen.
std::unique_ptr<Object3D> CopyOuterMesh(SceneRecord& scene, ObjectRef object);

// The vertices take the places and normals of a key. One that doesn't exist changes nothing.
void ShowVertexKey(Object3D& mesh, int key);
