#pragma once

// While B is held, two clicks on objects show how far apart their points are.

#include "engine/math/vectors.h"

struct EditorProgram;

void TakeMeasurePoint(EditorProgram& program, const Vec3& point);
// In every frame, over the 3D view. Forgets the points once the key is up.
void DrawMeasuring(EditorProgram& program);
