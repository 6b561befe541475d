#pragma once

// Shares through which the functions of several subjects hand on objects and hits.

#include "engine/scene/object_ref.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

struct Object3D;
struct SceneRecord;

// A thread share: where the last test of a placement or a collision has met something; see also
// LastHit.
struct CollisionResult {
    Vec3 lastHitPoint, lastHitNormal;
    Vec3 lastHitResult; // the way that brings what was tested there
    int lastHitFace = -1;
};

// A thread share: what the functions that build and change meshes work on, whatever scene scripts
// work on meanwhile.
struct CurrentObject {
    ObjectId currentObject = 0; // 0: none
    ObjectRef lastPlace;        // where it was found last, which saves the search
    bool isInMainScene = true;
    std::weak_ptr<SceneRecord> secondaryScene; // if it isn't
};

// Both must exist.
void SelectCurrentObject(const ScriptCall& call, SceneRecord& scene, ObjectRef object);

// Null: none was chosen, or it is gone. As for the objects of arguments, these are the object
// itself, what is seen of it, and the same for whoever changes it.
Object3D* CurrentObjectOf(const ScriptCall& call);
const Object3D* CurrentMeshOf(const ScriptCall& call);
Object3D* CurrentMeshToChange(const ScriptCall& call);

struct PlacedObject {
    SceneRecord& scene;
    ObjectRef object;
};
std::optional<PlacedObject> FindCurrentObject(const ScriptCall& call);

// A copy of what the added object shows, that depends on no other: for an instance its source's.
std::unique_ptr<Object3D> CopyShownMesh(SceneRecord& scene, int object);
