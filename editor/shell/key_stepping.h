#pragma once

// Goes from key to key, by so many, and stops at the first and the last. No undo steps are made.

struct EditorProgram;

// Poses the skeleton of the current world object.
void StepBonesKey(EditorProgram& program, int step);
// Of the keyframe track: all objects take their places.
void StepAnimationKey(EditorProgram& program, int step);
// Gives the current object the shape.
void StepVertexKey(EditorProgram& program, int step);
