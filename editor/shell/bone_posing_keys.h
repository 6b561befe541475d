#pragma once

// Turns what is selected by keys, and poses the selected joint of the current figure. Which keys do
// so stands in shortcuts.cpp. What a hold of keys changes is one undo step.

struct EditorProgram;

// With the pointer on the view, but not while weights are painted. X, Y and Z choose the axis.
bool IsAxisHeld(EditorProgram& program);
bool IsJointSelected(EditorProgram& program);

// About the held axis: the joint, or else the selected objects. With W the whole figure moves.
void TurnByKey(EditorProgram& program, int direction);

enum class JointEdit {
    TurnBack, // about the held axis
    TurnForth,
    Lengthen, // its bone
    Shorten,
    Store,   // the pose, in the current key; the next one becomes the current key
    ShowNext // key; the figure stays where it is
};
void PoseJoint(EditorProgram& program, JointEdit change);
