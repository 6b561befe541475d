#pragma once

// The balls that the surface of metaballs is made from. They are world objects; a link between two
// is a tube. The surface's divisions and value are the scene's metaballSettings.

#include "engine/edit/core/edit.h"

struct Object3D;
struct SceneRecord;

// Named "BALL +". False: the table is full.
[[nodiscard]] bool AddMetaballBall(SceneRecord& scene, const Vec3& centre, float radius);
[[nodiscard]] bool AddLinkedMetaballBallPair(SceneRecord& scene, const Vec3& a, const Vec3& b,
                                             float radius);

// Balls that roughly fill the current object; of several selected ones, a ball or a tube for each.
Outcome ApproximateWithMetaballs(Edit& edit);

// Between the current and the second object. The sign is that of both; 0 takes the tube away.
Outcome ChangeMetaballTube(Edit& edit, int sign);

// All balls that add, or all that take away.
Outcome ScaleMetaballs(Edit& edit, bool adding, float factor);

// Makes world objects balls of this status; exteriorStatus makes objects of balls again.
Outcome ConvertMetaballs(Edit& edit, int status);

constexpr int largestMetaballSetting = 50;
// The cells become about as large as the selected vertices reach along the axis.
Outcome FitMetaballCells(Edit& edit, int axis);
// The value with which the surface would come near to the last selected vertex.
Outcome FitMetaballValue(Edit& edit, const Object3D& surface);
