#pragma once

// Arguments that number things of a scene. Those that take no scene mean the current one. What they
// give is good until the handler returns, changes the table, waits or calls a script.

#include "engine/scriptapi/arguments/handlers.h"

struct AddedObjectState;
struct Clone;
struct Object3D;
struct SceneRecord;
struct SceneTextureSlot;
struct ScriptShader;
struct SecondaryScene;
struct Skeleton;
struct WorldObjectState;

// ---- Scenes

// Scripts hold the numbers. From 0 on they are slots of secondary scenes.
constexpr int moduleSceneNumber = -666; // MAINSCENE: the running module's scene, else the main one
constexpr int mainSceneNumber = -1;     // ACTUALSCENE

SceneRecord& CurrentScene(const ScriptCall& call);
// That whose texture slots scripts mean.
SceneRecord& TextureScene(const ScriptCall& call);

// "Parameters not initialized."
SceneRecord* FindScene(const ScriptCall& call, int argument);
SceneRecord* SceneAt(const ScriptCall& call, int argument);
SecondaryScene* FindSecondary(const ScriptCall& call, int argument);
SecondaryScene* SecondaryAt(const ScriptCall& call, int argument);

// ---- Objects. "Number of -World Objects- is overpassed.", "Number of -Additionnals- is ..."

// The object itself: its name, text, place and state.
Object3D* FindWorldObject(const ScriptCall& call, int argument);
Object3D* FindAddedObject(const ScriptCall& call, int argument);
Object3D* WorldObjectAt(const ScriptCall& call, int argument);
Object3D* AddedObjectAt(const ScriptCall& call, int argument);

// What is seen of it: vertices, faces, textures, keys and sizes in its own space, for whoever reads
// them. An instance shows the mesh of its source. A sleeping object is woken.
Object3D* FindWorldMesh(const ScriptCall& call, int argument);
Object3D* FindAddedMesh(const ScriptCall& call, int argument);
// The same for whoever changes them. An instance becomes an object of its own, which looks as
// before, so that its source and the other instances stay as they are.
Object3D* FindAddedMeshToChange(const ScriptCall& call, int argument);

WorldObjectState* FindWorldState(const ScriptCall& call, int argument);
AddedObjectState* FindAddedState(const ScriptCall& call, int argument);

// The same checks in any scene. After them call.Int(argument) may index its tables.
[[nodiscard]] bool CheckWorldObject(const ScriptCall& call, int argument, const SceneRecord& scene);
[[nodiscard]] bool CheckAddedObject(const ScriptCall& call, int argument, const SceneRecord& scene);

// For templates that serve both kinds: Get<FindWorldObject>, Get<FindAddedObject>.
using ObjectFinder = Object3D* (*)(const ScriptCall&, int argument);

// A thread share: what the last test of a placement or a collision has met; -1: nothing of this
// kind.
struct LastHit {
    int lastHitWorldIndex = -1, lastHitAddedIndex = -1;
};

// ---- Clones. "Overbounds (...)". A clone that is found may be a free one.

Clone* FindClone(const ScriptCall& call, int argument);
Clone* CloneAt(const ScriptCall& call, int argument);
// For functions that take all numbers below maximumClones: those beyond the count are free clones.
const Clone* FindCloneOrFree(const ScriptCall& call, int argument);

// ---- Bones. All three report a world object that doesn't exist.

// "Error not a bones tree."
Skeleton* FindSkeleton(const ScriptCall& call, int argument);
Skeleton* SkeletonAt(const ScriptCall& call, int argument);

// ---- Texture slots of the texture scene

// "Texture out of bounds." It may be a free slot.
SceneTextureSlot* FindTextureSlot(const ScriptCall& call, int argument);
// Only slots that are used. Their pixels may have been let go.
SceneTextureSlot* TextureAt(const ScriptCall& call, int argument);
SceneTextureSlot* BumpAt(const ScriptCall& call, int argument);

// The device's number of a texture to draw with: SECONDARY1 and the following name render targets.
int DeviceTexture(const ScriptCall& call, int argument);

// ---- Effects that scripts loaded

// "Error not a shader." It may be a free slot.
ScriptShader* FindShaderSlot(const ScriptCall& call, int argument);
// Also "Error shader not loaded."
ScriptShader* FindShader(const ScriptCall& call, int argument);
