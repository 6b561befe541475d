#pragma once

// Which objects an operation works on, and how its results get into the scene. The same code serves
// world objects and added ones through an ObjectRef.

#include <memory>
#include <optional>
#include <vector>

#include "engine/scene/object_ref.h"

struct Object3D;
struct SceneRecord;

// ---- The selection. It lies in the table that is edited (editTargetAdded); lists go by number.

std::optional<ObjectRef> CurrentObject(const SceneRecord& scene);
std::optional<ObjectRef> SecondObject(const SceneRecord& scene); // may be the current one

// What most operations take: the marked objects in multiSelectMode, else the current one.
std::vector<ObjectRef> Targets(const SceneRecord& scene);
std::vector<ObjectRef> CurrentTarget(const SceneRecord& scene); // whatever is marked
std::vector<ObjectRef> SingleTarget(const SceneRecord& scene);  // none in multiSelectMode
std::vector<ObjectRef> MarkedObjects(const SceneRecord& scene);
std::vector<ObjectRef> AllObjects(const SceneRecord& scene, bool added);

// Its table is the edited one from now on; the object that was current in it becomes the second.
void MakeCurrent(SceneRecord& scene, ObjectRef object);
void ClearObjectMarks(SceneRecord& scene);

// Faces are selected by their `mark`, vertices by their `keyFlag`.
bool HasSelectedFaces(const Object3D& mesh);
bool HasSelectedVertices(const Object3D& mesh);
// Of a cloud, which is only drawn as a world object, and keeps the points' colours in the place of
// bones' weights.
bool HasOnlyPoints(const Object3D& mesh);
// For the mesh functions that work on tags. Returns how many faces are selected.
int CopyFaceMarksToTags(Object3D& mesh);

// ---- Results

// Whether an edit leaves the surface where it was: faces that are only divided, joined, mapped or
// painted anew do. Else the object no longer keeps the whole that "Add Boolean" has cut it from,
// which would go on cutting for it.
enum class ShapeIs { Same, Other };

// The new mesh takes over the old one's name, place, status, text, group, lights and planes. It is
// smooth where the old one was.
void ReplaceMesh(SceneRecord& scene, ObjectRef object, std::unique_ptr<Object3D> mesh,
                 ShapeIs shape);

// It joins the current group and becomes the current object. Nothing: the table is full.
[[nodiscard]] std::optional<ObjectRef> AddNewObject(SceneRecord& scene, bool added,
                                                    std::unique_ptr<Object3D> mesh);
