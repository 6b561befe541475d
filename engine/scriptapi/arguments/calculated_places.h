#pragma once

// Calculated vertices of a running game. Frames bring those of moved objects up to date, once a
// script has asked for any of the scene.

#include "engine/scene/object_ref.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

struct Mat4;
struct Object3D;
struct SceneRecord;

// Before a function reads calculated vertices of the scene, which are then as old as the frame.
void UseCalculatedPlaces(Session& session, SceneRecord& scene);

// After a function has calculated the vertices that an object shows by this matrix: the next frame
// does it again. Those of an instance are then its source's, which it has lent.
void NoteCalculated(SceneRecord& scene, ObjectRef object, const Mat4& placement);

// An instance has no calculated vertices but those of its source. This leads from where it shows
// them to where they are; for the source from where it stands, while it lends them.
Mat4 WayToCalculated(SceneRecord& scene, ObjectRef object);
// Back from there, for the values that a script reads of its first argument's mesh. The source
// gives them as they are.
Mat4 WayFromCalculated(const ScriptCall& call, ObjectFinder find);

// The mesh of the first argument, for a function that reads its calculated vertices, or only its
// stored ones.
Object3D* FindMeshToRead(const ScriptCall& call, ObjectFinder find, bool readsCalculated);

// A hook for GameMoment::BeforeLoop.
void UpdateCalculatedPlaces(Session& session);
