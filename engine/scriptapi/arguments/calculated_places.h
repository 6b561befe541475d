#pragma once

// Calculated vertices of a running game. Frames bring those of moved objects up to date, once a
// script has asked for any of the scene.

#include "engine/scene/object_ref.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

struct Object3D;
struct SceneRecord;

// Before a function reads calculated vertices of the scene, which are then as old as the frame.
void UseCalculatedPlaces(Session& session, SceneRecord& scene);

// After a function has calculated the object's vertices itself: the next frame does it again.
void CalculateAgain(SceneRecord& scene, ObjectRef object);

// The mesh of the first argument, for a function that reads its calculated vertices, or only its
// stored ones.
Object3D* FindMeshToRead(const ScriptCall& call, ObjectFinder find, bool readsCalculated);

// A hook for GameMoment::BeforeLoop.
void UpdateCalculatedPlaces(Session& session);
