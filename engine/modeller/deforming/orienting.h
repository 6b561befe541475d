#pragma once

// Directions in which the shape of an object lies.

#include <memory>
#include <optional>

#include "engine/math/vectors.h"

struct JobControl;
struct Object3D;

// Tags what such a search looks at: around the selected vertices, else the selected faces, else
// all. Vertices and faces get the tag 1, the others 0.
void TagWorkingSet(Object3D& object);

// The plane that lies nearest to the tagged vertices.
struct FittedPlane {
    Vec3 centre;
    Vec3 normal; // unit length, towards the lower z where it isn't upright
};
// Nothing: they lie in a line, or at one place.
std::optional<FittedPlane> FitPlane(const Object3D& object);

// The rotation that turns the direction to +y.
Mat4 TurnTowardsY(const Vec3& direction);

// The rotation in which the object stands as it is seen when one looks in this direction.
Mat4 TurnIntoView(const Vec3& direction);

// The same from where the fewest faces lie behind each other, and with the outline's longest side
// level. Faces at open edges don't count.
Mat4 FindLeastOverlapTurn(const Object3D& object, JobControl* control = nullptr);

// Across the object where it is thinnest, to the side that most faces turn their back to. The sign
// is -1 for objects that are stored inside out.
Vec3 ThinnestDirection(const Object3D& object, float sign);

// Lays the longest side of each connected group of selected faces level, about the group's middle.
// Without a selection all groups turn.
void InsideOrientationVertical(Object3D& object);
