#pragma once

// Shares through which the functions of several subjects hand on objects and hits.

#include "engine/scriptapi/arguments/scene_arguments.h"

// A thread share: where the last test of a placement or a collision has met something; see also
// LastHit.
struct CollisionResult {
    Vec3 lastHitPoint, lastHitNormal;
    Vec3 lastHitResult; // the way that brings what was tested there
    int lastHitFace = -1;
};

// What the functions that build and change meshes work on. Each scene has its own.
struct CurrentObject {
    ObjectId currentObject = 0; // 0: none
    ObjectRef lastPlace;        // where it was found last, which saves the search
};

// Null: none was chosen, or it is gone.
Object3D* CurrentObjectOf(const ScriptCall& call);
std::optional<ObjectRef> CurrentObjectRef(const ScriptCall& call);

// As FindAddedMesh, but of an instance it is the mesh of its source.
Object3D* FindShownAddedMesh(const ScriptCall& call, int argument);
