#pragma once

// Cuts a closed object, whose normals point outward, in two and closes both pieces. Those of open
// sheets stay open.

#include <array>
#include <memory>

#include "engine/math/vectors.h"

struct JobControl;
struct Object3D;

// First the piece behind the plane, then the one that its normal points to. A piece without faces
// is null. If the plane misses the object, the first is a copy of it. Cancelled cuts give none.
using CutPieces = std::array<std::unique_ptr<Object3D>, 2>;

// The plane and the pieces lie in the object's own space; a negative sign turns the normal round.
// The cut looks like the object's last face, and is a group of its own in the faces' index.
CutPieces SplitObjectByPlane(const Object3D& object, const Vec3& point, const Vec3& normal,
                             float sign, const JobControl* control = nullptr);

// Through the object's origin. The pieces are welded, have their origins at their mean vertices,
// and stand and are turned as they were in the object.
CutPieces SplitObjectInTwo(const Object3D& object, const Vec3& direction);

// The same by any plane of the world; the pieces aren't turned.
CutPieces SplitPlacedObject(const Object3D& object, const Vec3& point, const Vec3& normal,
                            float sign, const JobControl* control = nullptr);

// The vertices and faces of the first object, then those of the second.
std::unique_ptr<Object3D> JoinTwoObjects(const Object3D& a, const Object3D& b);
// With the faces of the first one turned round.
std::unique_ptr<Object3D> JoinTwoObjectsFlipFirst(const Object3D& a, const Object3D& b);
