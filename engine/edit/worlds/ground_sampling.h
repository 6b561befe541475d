#pragma once

// Random places on the faces of a ground, for all that is scattered over it. They are taken from
// the fixed random table in an order that stored journals rely on.

#include <optional>
#include <vector>

#include "engine/edit/core/edit.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "platform/basics/random_table.h"

struct ObjectFace;
struct SceneRecord;

// The current world object. While an added one is current, such as the grass that was just made, it
// is the ground that was used last.
std::optional<ObjectRef> FindGround(Edit& edit);

// A copy to work on, as one sees it, whose calculated vertices count from the point, the object's
// own position. So does what is planted on it, until it goes back to its place in the world
// (near_copies.h).
struct Ground {
    std::unique_ptr<Object3D> mesh; // null: there is none, or it has no faces
    Vec3 point;
};
Ground CurrentGround(Edit& edit);
Ground GroundOf(SceneRecord& scene, ObjectRef object);

struct GroundPoint {
    Vec3 position, normal; // as the ground's faces are stored, of unit length
};
GroundPoint PointOnFace(const Object3D& ground, const ObjectFace& face, int first, int second);

// How many things each face of the ground gets, for so many on a unit of area. What is left of one
// face goes to the next. Nothing: they are more than the limit in all.
std::optional<std::vector<int>> CountPerFace(const Object3D& ground, float perArea, int limit);

// What stands on the ground: the boxes of the added objects but markers, as seen from its point,
// and whether one of them covers a place, as seen from above.
std::vector<ObjectBounds> BoxesOfAddedObjects(SceneRecord& scene, const Vec3& point);
bool IsCovered(const std::vector<ObjectBounds>& boxes, const Vec3& point);

// Takes so many numbers of the table and drops them.
void SkipTableRandom(RandomCursor& cursor, int count);

// What an operation answers that would make more things than it may.
Outcome TooMuchToGenerate(std::string_view things, int limit);
