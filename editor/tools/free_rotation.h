#pragma once

// While freeRotationMode is on the current object turns with the mouse, until the next click. It is
// one undo step.

#include "editor/tools/mouse_tools.h"

void StartFreeRotation(EditorProgram& program);
bool IsFreeRotationOn(const MousePass& pass);
PassGoes RotateObjectWithMouse(MousePass& pass);
