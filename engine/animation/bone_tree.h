#pragma once

// Edits of a tree of bones together with the object that it moves: vertices of a bone that goes are
// handed to one that stays.
//
// When an operation is done, the bones' ids are their places in the walk from the root, and all
// four bone indices of every vertex follow them. An index that names no bone becomes the root's.
// Without a root nothing changes. False: the object is swapped out and can't be brought back, and
// nothing changed.

#include "engine/animation/skeleton.h"

struct Object3D;

// ---- Fewer bones

// Removes the bones that matter least, one at a time, until fewer than the limit are left. A
// negative limit removes one. Stubs beside a limb that goes on are removed in any case.
[[nodiscard]] bool ReduceBoneTree(Object3D& object, Skeleton& skeleton, int limit);

// Removes end bones until no more than the limit are left: those of one parent after the other, the
// nearest first. Children of the root stay, and so does a bone that took over another.
// keepAnimation: the parent moves like the removed bone.
[[nodiscard]] bool ReduceBoneEndings(Object3D& object, Skeleton& skeleton, bool keepAnimation,
                                     int limit);
// The same without a limit, for parents below the selected bone.
[[nodiscard]] bool ReduceSelectedBoneEndings(Object3D& object, Skeleton& skeleton, int selected);
// Removes end bones below the selected one that are their parent's only child. Their parents stay,
// though they are end bones now.
[[nodiscard]] bool DropSelectedBoneEndings(Object3D& object, Skeleton& skeleton, int selected);

// ---- Better trees

// Puts bones without vertices between a bone with more than 16 children and these.
[[nodiscard]] bool SplitCrowdedBones(Object3D& object, Skeleton& skeleton);

// Merges bones at the same place, but not with the root. When the root hangs far beyond the
// object's largest y, its end bones go, and so does the root when one child is left.
[[nodiscard]] bool CorrectBoneTree(Object3D& object, Skeleton& skeleton);
