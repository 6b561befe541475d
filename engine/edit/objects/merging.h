#pragma once
// Makes one object of several, or a new one from two.
#include "engine/edit/core/edit.h"

struct Object3D;

// The marked objects of that table, or else the current and the second one, become one object named
// "MERGED". It has the faces that instances show, and stands at its middle.
Outcome MergeObjects(Edit& edit, bool added);
Outcome MergeWorldObjects(Edit& edit);
Outcome MergeAddedObjects(Edit& edit);
// For what becomes a part of a figure: it stands in the figure's space as one sees both. From now
// on it moves as the skin beside it does, as clothes should, and the walls of a hole.
void FollowFigure(SceneRecord& scene, ObjectRef figure, Object3D& part);

// The marked world objects become one room.
Outcome JoinToRoom(Edit& edit);

// A new object halfway between the current and the second one, which have the same vertices.
Outcome InterpolateObjects(Edit& edit);

// The selected faces get a layer with this texture, a little before them, as an added object.
Outcome MakeDirtyWithTexture(Edit& edit, int texture);
