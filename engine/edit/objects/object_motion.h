#pragma once
// One motion applied to an object. Every move, turn, scale, flip and change of a pivot is one of
// these three, so that nothing that belongs to the object stays behind.

#include "engine/animation/keyframe_track.h"
#include "engine/edit/core/edit.h"

struct Object3D;
struct SceneRecord;
struct Skeleton;

// ---- Matrices

Vec3 UnitAxis(int axis); // 0 to 2: x, y, z
Vec3 ScaledBy(const Vec3& v, const Vec3& factors);
Mat4 ShiftMatrix(const Vec3& shift);
Mat4 ScaleMatrix(const Vec3& factors);
Mat4 TurnMatrix(const Vec3& eulerDegrees);
// The vector is the axis, and its length the angle; it turns as Euler angles about that axis do.
Mat4 AxisTurnMatrix(const Vec3& degrees);
Mat4 Chained(const Mat4& first, const Mat4& second);
Mat4 Inverted(const Mat4& matrix);
Mat4 AboutPoint(const Mat4& matrix, const Vec3& point);

// ---- The three motions

// Changes the shape in the object's own space: vertices, vertex keys, the level of detail, the
// joints of its links, and its bones with their poses. Mirrored faces keep their outside. The
// matrix has an inverse. What hangs on the object goes where its joint goes.
void TransformShape(Edit& edit, ObjectRef object, const Mat4& matrix, bool withBones = true);
// The same for those who change all objects and place them themselves: what hangs on it stays.
void TransformOnlyShape(Edit& edit, ObjectRef object, const Mat4& matrix, bool withBones = true);

// Shifts and turns the objects in the world, and once each all that are linked below them.
void MoveObjects(Edit& edit, const std::vector<ObjectRef>& objects, const Mat4& motion);

// The same for objects that each get a place of their own. One that hangs on another of them goes
// to its own place only, so one that has to stay where it is gets the place that it has.
struct ObjectMove {
    ObjectRef object;
    ObjectPlace place;
};
void PlaceObjects(Edit& edit, const std::vector<ObjectMove>& moves);

// The object gets another origin and rotation, and its shape stays where it is in the world: now,
// in all keys of the animation, and where instances show it. An instance itself has none to move.
void MovePivot(Edit& edit, ObjectRef object, const ObjectPlace& place);

// ---- Their parts

// Puts one object elsewhere, with the planes that it mirrors in.
void PutObjectWithMirrors(SceneRecord& scene, ObjectRef object, const ObjectPlace& place);
// The same for a copy that is in no scene.
void PutCopy(Object3D& copy, const ObjectPlace& place);

void TransformSkeleton(Skeleton& skeleton, const Mat4& matrix);
void SetObjectRotationFromMatrix(Object3D& mesh, const Mat4& matrix);

// The list of the editor's bone tools; null: the object has none.
Skeleton* BoneListOf(SceneRecord& scene, ObjectRef object);
// A world object with a skeleton or such a list.
bool IsFigure(SceneRecord& scene, ObjectRef object);
// For edits that would move meshes off their bones: figures are left out. When nothing else was
// given, it is refused, and the verb tells what.
Outcome LeaveOutFigures(SceneRecord& scene, std::vector<ObjectRef>& objects, const char* verb);
// The same for edits that move each part of a mesh by itself: selected ones may move.
Outcome CheckLooseParts(SceneRecord& scene, std::vector<ObjectRef> objects, const char* verb);

bool IsMetaballPart(const Object3D& mesh);
// A piece of a ball is none.
void LeaveMetaballs(Object3D& piece);
