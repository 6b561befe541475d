#pragma once

// Balls around what is drawn of objects. Bones and vertex keys may carry a mesh far away from its
// place: there it is seen, lit, and throws its shadow.

#include <span>

#include "engine/math/vectors.h"
#include "engine/scene/object_ref.h"

struct Clone;
struct Object3D;
struct SceneRecord;

struct PosedBall {
    Vec3 centre;
    float radius = 0;
};

// Around the box of the mesh without any pose, in the world where the matrix puts it.
PosedBall BallOfBox(const Object3D& mesh, const Mat4& matrix);

// Around the object in its pose, in the world where the matrix puts it: around its origin, or
// around the middle of what is seen where nothing is seen there. The matrices of its skeleton are
// those of the pose.
PosedBall BallOfObject(const SceneRecord& scene, ObjectRef object, const Mat4& matrix);
// The same where it stands.
PosedBall StandingBall(const SceneRecord& scene, ObjectRef object);
// Whether it has vertex keys or bones.
bool HasPoses(const SceneRecord& scene, ObjectRef object);

// Around a clone in its pose, in the clone's own space. The radius is that of its source, which
// must exist, or another one that a script chose.
PosedBall OwnBallOfClone(const SceneRecord& scene, const Clone& clone, float radius);
// Where these matrices carry the vertices, each by several of them.
PosedBall CarriedBall(const Object3D& mesh, std::span<const Mat4> matrices);
PosedBall MovedBall(const PosedBall& ball, const Mat4& matrix);
