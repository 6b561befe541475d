#pragma once

// What the functions on both kinds of objects share. An instance shows the mesh of its source.

#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/object_shares.h"

struct Object3D;
struct VertexKey;

enum class Table { World, Added };

inline int ObjectCount(const SceneRecord& scene, Table table) {
    return table == Table::Added ? AddedObjectCount(scene) : WorldObjectCount(scene);
}
inline ObjectRef RefOf(Table table, int index) {
    return {table == Table::Added, index};
}
// For all but its vertices and faces: a sleeping object stays asleep.
inline Object3D& ObjectOf(SceneRecord& scene, Table table, int index) {
    return *(table == Table::Added ? scene.addedObjects : scene.worldObjects)[index];
}

// These report an object that doesn't exist.
template <Table table>
constexpr ObjectFinder findObject = table == Table::Added ? FindAddedObject : FindWorldObject;
template <Table table>
constexpr ObjectFinder findMesh = table == Table::Added ? FindAddedMesh : FindWorldMesh;

// Also calculates its vertices for where the object's position and rotation put it. So a source's
// are those of the instance that was asked for last.
Object3D* FindCalculatedWorldMesh(const ScriptCall& call, int argument);
Object3D* FindCalculatedAddedMesh(const ScriptCall& call, int argument);

// Computed when it is first asked for.
float CachedRadius(Object3D& object);

// Null, and "Overbounds (...)", unless the object has the vertex key that the argument numbers.
const VertexKey* FindVertexKey(const ScriptCall& call, int argument, const Object3D& object);

// Scripts show an object with 1, and hide it with any other byte, which they can read back. Those
// that search for hidden objects look for 0.
uint8_t VisibleByte(SceneRecord& scene, const SceneObjectState& state);
void SetVisibleByte(SceneRecord& scene, SceneObjectState& state, uint8_t value);
