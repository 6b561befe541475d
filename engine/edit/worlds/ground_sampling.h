#pragma once

// Random places on the faces of a ground, for all that is scattered over it. They are taken from
// the fixed random table in an order that stored journals rely on.

#include <optional>
#include <vector>

#include "engine/edit/core/edit.h"
#include "engine/mesh/measures.h"
#include "platform/basics/random_table.h"

struct Object3D;
struct ObjectFace;
struct SceneRecord;

// The current world object. While an added one is current, such as the grass that was just made, it
// is the ground that was used last.
std::optional<ObjectRef> FindGround(Edit& edit);
// With calculated vertices; null: there is none, or it has no faces.
Object3D* CurrentGround(Edit& edit);

struct GroundPoint {
    Vec3 position, normal; // as the ground's faces are stored, of unit length
};
GroundPoint PointOnFace(const Object3D& ground, const ObjectFace& face, int first, int second);

// How many things each face of the ground gets, for so many on a unit of area. What is left of one
// face goes to the next. Nothing: they are more than the limit in all.
std::optional<std::vector<int>> CountPerFace(const Object3D& ground, float perArea, int limit);

// What stands on the ground: the boxes of the added objects but markers, and whether one of them
// covers the point, as seen from above.
std::vector<ObjectBounds> BoxesOfAddedObjects(SceneRecord& scene);
bool IsCovered(const std::vector<ObjectBounds>& boxes, const Vec3& point);

// Takes so many numbers of the table and drops them.
void SkipTableRandom(RandomCursor& cursor, int count);

// What an operation answers that would make more things than it may.
Outcome TooMuchToGenerate(std::string_view things, int limit);
