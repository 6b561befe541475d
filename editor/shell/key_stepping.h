#pragma once

// Goes from key to key, by so many, and stops at the first and the last.

struct EditorProgram;

// Poses the skeleton of the current world object. No undo step is made.
void StepBonesKey(EditorProgram& program, int step);
// Of the keyframe track: all objects take their places. No undo step is made.
void StepAnimationKey(EditorProgram& program, int step);
// Gives the current object the shape, as an edit.
void StepVertexKey(EditorProgram& program, int step);
