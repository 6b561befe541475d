#pragma once

// What keys change of the 3D view. None of it is an undo step.

struct EditorProgram;

// No shadows, those of one light, those of all.
void CycleDisplayMode(EditorProgram& program);
// How light and shadows are drawn: 1 for the next method, which all tabs take over, or -1.
void StepShadingMethod(EditorProgram& program, int step);
void ToggleSceneInfo(EditorProgram& program);

// With each frame. The arrows, Page Up and Page Down move what the eye looks at.
void PanCameraByKeys(EditorProgram& program);
// A, W and P together put the number into the information line.
void CountCloneFacesByKeys(EditorProgram& program);
