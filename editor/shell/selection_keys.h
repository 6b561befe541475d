#pragma once

// What keys change of the selection.

struct EditorProgram;

// The faces or vertices of the current object while they are selected, else all objects of the
// edited kind in the groups that are shown.
void SelectEverything(EditorProgram& program);
void UnmarkAllObjects(EditorProgram& program);
// Faces and vertices, in all objects.
void UnmarkAllParts(EditorProgram& program);

// The next object for 1, the one before for -1. Stepping stops at the ends; cycling goes round.
void StepCurrentObject(EditorProgram& program, int step);
void CycleCurrentObject(EditorProgram& program, int step);
void SwapSelectedObjects(EditorProgram& program);

// With each frame: while there are objects, one of them is the current one.
void KeepObjectCurrent(EditorProgram& program);
