#pragma once

// Cuts an object by the surface of another, and keeps what lies on one side.
//
// "Behind" the cutter is the side that its normals point away from; with an orientation of -1 the
// other one. For closed cutters every answer is exact, closed objects give closed pieces, and the
// pieces of two objects that cut each other fit together. A flat cutter cuts like its whole plane.
// Any other open one has no inside: the place on it that is nearest tells the sides.
// Cutters of several parts that overlap first have to become one body: see joined_parts.h.
//
// A cutter's booleanSource, if it has one, takes its place.

#include <memory>

#include "engine/geometry/boolean_request.h"
#include "engine/geometry/face_partition_tree.h"
#include "engine/mesh/object3d.h"

struct BooleanPiece {
    BooleanOutcome outcome = BooleanOutcome::Apart;
    std::unique_ptr<Object3D> object; // null: nothing is left, or the operation was cancelled
};

// The part of the object's surface that lies behind the cutter (mode 1) or in front of it (any
// other). Its faces have the tag 0 and no marks, and keep textures, numbers and maps.
//
// The scale decides about faces that lie on the cutter's surface, to scale * TINY_EPSILON or what
// rounding takes: below 0 they count as in front of the cutter, above 0 as behind it. Of two calls
// that exchange the objects and the sign of the scale, one keeps what both share. What only touches
// the cutter, with the normal the other way, is kept by neither: the two objects become one.
//
// For both sides of one object take SplitObjectByObject, which leaves nothing out.
//
// Faces of an open cutter take part when their boxes come near the object; `exact`: when they cross
// it.
BooleanPiece BooleanMergeObjects(FacePartitionTree& tree, const Object3D& object,
                                 const Object3D& cutter, int mode, float orientation, float scale,
                                 bool exact, JobControl* control = nullptr);

// Both sides at once: every part of the object's surface ends up in one of the two pieces. The
// first is the one that BooleanMergeObjects keeps. A piece without faces is null. With a scale of 0
// faces on the surface of a closed cutter go with what lies behind them: one that stands on a floor
// leaves it whole. Only flat objects, which have nothing behind them, are cut there.
BooleanOutcome SplitObjectByObject(FacePartitionTree& tree, const Object3D& object,
                                   const Object3D& cutter, int mode, float orientation, float scale,
                                   std::unique_ptr<Object3D>& first,
                                   std::unique_ptr<Object3D>& second,
                                   JobControl* control = nullptr);

// Gives the object's faces the tag 0 when at least one corner lies behind the volume's surface,
// else -1. A corner on the surface lies in front of it.
void MarkFacesOutsideVolume(FacePartitionTree& tree, Object3D& object, const Object3D& volume,
                            float orientation);
