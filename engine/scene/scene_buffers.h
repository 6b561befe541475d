#pragma once

// The vertex buffers that a scene's objects are drawn with: a main one for each, and a shadow
// volume while shadows are drawn with the stencil (the first shadersMethod is 0).
//
// World objects get theirs here if they have bones or keys; the others get them with their baked
// light. Instances (impostorIndex) share those of their source: refresh the scene after a source
// got new ones.
//
//     scene.addedObjects[i]->faces[0].nt = 5;
//     FreeAddedVertexBuffers(scene, i);
//     CreateAddedVertexBufferDefault(scene, i);
//     UpdateAddedObjectsFrom(scene, i); // boxes, lights, instances
//
// Nothing here draws or uploads: the next draw does. The device's thread calls it; a scene without
// device gets no buffers. Numbers of objects that don't exist are ignored.

#include "engine/mesh/object3d.h"
#include "engine/scene/object_ref.h"

struct SceneRecord;

// Of added objects. With other low bits the status stands for something else.
inline bool IsGlass(const Object3D& mesh) {
    return (mesh.status & 7) == 4;
}

// ---- Building

enum class AddedBufferMode {
    Recentred = -1, // the object's origin moves to the middle of its vertices; it stays in place
    Normal = 0,
    WithoutBumps = 1,
    Blend = 666 // vertices have bones
};

void CreateAddedVertexBuffer(SceneRecord& scene, int object, AddedBufferMode mode);
void CreateAddedVertexBufferDefault(SceneRecord& scene, int object); // Normal
// Into a buffer that an added object has. False: there is no memory.
[[nodiscard]] bool RefillAddedBuffer(Object3D& mesh, VertexBuffer& buffer);

// Of an object with bones.
void CreateWorldVertexBuffer(SceneRecord& scene, int object);
// The same with another mesh in the object's place.
void CreateWorldVertexBufferFor(SceneRecord& scene, int object, Object3D& mesh);
// Of an object with keys, and bumps from its textures.
void CreateWorldBumpVertexBuffer(SceneRecord& scene, int object);

// Added objects may ask for normals that are smooth only within faces of one texture. Their buffers
// bring them; this does it before, on all cores. False: none were missing.
bool ComputeMissingGroupNormals(SceneRecord& scene);

// The same for all objects at once, on all cores: world objects with bones or keys, and added
// objects. Those that have not changed since they got their buffers keep them; the others are
// returned. Selected faces stay so.
std::vector<ObjectRef> CreateObjectBuffers(SceneRecord& scene);

// ---- Shadow volumes, for scenes with superRender

// Creates the missing ones, with the effects of another scene or its own.
void CreateEdgeBuffers(SceneRecord& scene, const SceneRecord& effectScene);
void FreeEdgeBuffers(SceneRecord& scene);
// The same for the scene and those drawn in it, which also share its effects from then on.
void CreateAllEdgeBuffers(SceneRecord& scene);
void FreeAllEdgeBuffers(SceneRecord& scene);

// ---- Letting go. Instances keep what they share.

void FreeWorldVertexBuffers(SceneRecord& scene, int object);
void FreeAddedVertexBuffers(SceneRecord& scene, int object);

// ---- After scripts added, removed or edited objects. The editor has UpdateScene.

// Instances take from their sources whether they throw shadows and how they are lit.
void TakeSourceSettings(SceneRecord& scene);

// Computes boxes, radii, rooms and lights anew, and gives instances what they share. start: -1 for
// everything, else only added objects from this one on.
void RebuildObjectBuffers(SceneRecord& scene, int start);
void RebuildObjectBuffersAll(SceneRecord& scene);
// The same for added objects from this one on, with their instances.
void UpdateAddedObjectsFrom(SceneRecord& scene, int first);

// The texture of the first opaque face with fog; -1: there is none. Such objects are built without
// baked light.
int FindFirstFogTextureFace(const SceneRecord& scene, const Object3D& object);
