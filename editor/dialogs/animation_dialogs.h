#pragma once

// The dialogs of animations: of bones, of vertex keys, and of the script lines that objects carry.

#include <memory>

#include "editor/dialog_kit/dialog_flow.h"
#include "engine/animation/gait.h"
#include "engine/edit/rigging/morph_edits.h"

struct EditorProgram;

// A tab's share: the tree that "Backup" has copied.
struct CopiedBones {
    std::shared_ptr<const Skeleton> skeleton; // or null
};

// Gives the rotations of the copied tree to that of the current object, from the current key on.
// They can be turned. Nothing is copied any more then.
DialogFlow PasteBoneAnimationDialog(EditorProgram& program, int id);

// Reverses keys of the current object's bones.
DialogFlow ModifyAnimationDialog(EditorProgram& program, int id);

// The program's share: the gait whose poses the next dialog makes.
struct ChosenGait {
    Gait gait = Gait::WalkBiped;
};

// Its poses, from the current key on.
DialogFlow WalkPosesDialog(EditorProgram& program, int id);

// Vertex keys become bones.
DialogFlow MorphToBonesDialog(EditorProgram& program, int id);

// The object takes the shape of one of its vertex keys.
DialogFlow AnimationKeyDialog(EditorProgram& program, int id);

// Another line for the text of the added objects.
DialogFlow TagStringDialog(EditorProgram& program, int id);

// Vertex keys that sway, for plants.

DialogFlow PoseCountDialog(EditorProgram& program, int id, SwayKind kind);
