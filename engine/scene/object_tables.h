#pragma once

// Adding, deleting, replacing and moving the objects of a scene.
//
// These are the only functions that change the tables of SceneObjects. Deleting moves the last
// object into the free place with all that belongs to it, and renumbers whatever names objects by
// number in the scene: links, clones, rooms, neighbours, instances and their tags, physics worlds,
// markers, keys. Whoever keeps such a number in the scene adds it to the lists in
// object_tables.cpp. Outside it, physics bodies and colliders point to the meshes: take them out of
// their worlds first.

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engine/scene/object_ref.h"

struct Object3D;
struct SceneObjects;
struct SceneRecord;
struct Skeleton;

// The object's number; -1: the table is full, and the object is gone.
int AddWorldObject(SceneRecord& scene, std::unique_ptr<Object3D> object,
                   std::unique_ptr<Skeleton> skeleton = nullptr);
int AddAddedObject(SceneRecord& scene, std::unique_ptr<Object3D> object);

// Where the object is now; nothing: it is gone.
std::optional<ObjectRef> FindObjectById(const SceneObjects& scene, ObjectId id);

// Before the objects of a scene join those of another one behind its own: whatever names them by
// number gets the numbers that they will have.
void ShiftObjectNumbers(SceneRecord& scene, int worldShift, int addedShift);

// ---- Deleting. Objects that don't exist are ignored. The selection changes if it is of the same
// kind (editTargetAdded); without any added object left, the world objects are edited.

// Selected world objects behind the deleted one move up by one number, and the last one to the free
// place.
void DeleteWorldObject(SceneRecord& scene, int object);
// The selection stays if there still is an object of its number; else it becomes the first.
void DeleteAddedObject(SceneRecord& scene, int object);
// The selected object with its navigation marker; then the nearest one is selected, or none.
void DeleteCurrentWorldObject(SceneRecord& scene);
void DeleteCurrentAddedObject(SceneRecord& scene);

// As they are numbered before the first one goes, and their navigation markers.
void DeleteObjects(SceneRecord& scene, std::span<const ObjectRef> objects);

void DeleteAllWorldObjects(SceneRecord& scene);
void DeleteAllAddedObjects(SceneRecord& scene);

// Another mesh in the object's place. Its buffers and baked light go: they are to be built again.
void ReplaceWorldObject(SceneRecord& scene, int object, std::unique_ptr<Object3D> mesh);
void ReplaceAddedObject(SceneRecord& scene, int object, std::unique_ptr<Object3D> mesh);

// Drops the added objects that the running game created.
void RestoreBaseAdded(SceneRecord& scene);

// The last light takes the place of the deleted one, also in the lists of lights that objects
// store.
void DeleteSceneLight(SceneRecord& scene, int light);

// ---- Other places in the tables. An object keeps its id and all that belongs to it, and whatever
// names objects by number follows them, the selection too.

// Within its table: those in between move by one number. Numbers that don't exist are ignored.
void MoveObjectInTable(SceneRecord& scene, ObjectRef object, int number);
// All at once. The order lists the old numbers, each once; objects that it leaves out are deleted.
void ReorderObjects(SceneRecord& scene, bool added, const std::vector<int>& order);

// A part of an object moves by keys as the whole does.
void CopyKeyframes(SceneRecord& scene, ObjectRef from, ObjectRef to);

// To the end of the other table; the last object of its own takes its place. It takes along its
// mesh, the places in its keys, its navigation markers and the KeptObjectState. What only its old
// kind has goes: bones, links, baked light, clones. Its faces and status are the caller's to
// change, and so is what is selected. Nothing: there is no such object, or the table is full.
std::optional<ObjectRef> ConvertObject(SceneRecord& scene, ObjectRef object);

// One mesh in the place of these objects, all different. It stands at the end of the first one's
// table, with all that belonged to that one; the others are deleted. Nothing: there are none.
std::optional<ObjectRef> ReplaceObjectsByMerged(SceneRecord& scene,
                                                std::span<const ObjectRef> objects,
                                                std::unique_ptr<Object3D> merged);

// For undo: the tables get the objects with these ids, in this order, and all others are deleted.
// One from the other table brings only its mesh; one that the scene doesn't have is empty.
void ArrangeObjects(SceneRecord& scene, std::span<const ObjectId> world,
                    std::span<const ObjectId> added);

// ---- Navigation markers are added objects named after the number of the one that they belong to:
// "NAVADD5" that of added object 5, "NAV5" that of world object 5. Deleting calls these first:
// markers of the deleted object become trash, those of the last one get its new number.
void RenumberNavigationMarkers(SceneObjects& scene, int object);
void RenumberWorldNavigationMarkers(SceneObjects& scene, int object);
// These and the markers named "TAG" stay out of sight; all other added objects are shown.
void HideMarkers(SceneObjects& scene);

// ---- The start of a game

// Keeps places and skeletons of the world objects that have bones.
void SaveWorldStartTransforms(SceneRecord& scene);
// Use it while a game may run, so that the skeleton comes back at its end.
void ReplaceWorldSkeleton(SceneRecord& scene, int object, std::unique_ptr<Skeleton> skeleton);
// Brings back what was saved. Returns the objects whose buffers are gone and have to be made again,
// since a script had replaced their skeletons.
std::vector<int> RestoreWorldStartState(SceneRecord& scene);
// All objects stand where the keyframe track has their start (StoreAnimationStartPositions), and
// are shown and animated.
void ReturnObjectsToStart(SceneRecord& scene);

// ---- Measures of all objects

// linkDepth: 1 for objects that follow none.
void AssignLinkDepths(SceneRecord& scene);
// keyMaxTranslation: how far each key carries a figure, by which clones find their room and lamps.
void UpdateSkeletonKeyExtents(SceneRecord& scene);
// drawRadius; an instance has that of its source.
void CopyObjectRadii(SceneRecord& scene);
