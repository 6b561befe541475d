#pragma once

// Selecting faces by where they lie on their texture: a square in the middle of the view shows the
// texture and the map of the current object. A drag with the space bar selects what lies in a
// rectangle, with Shift in a lasso. Escape leaves the mode, and the faces stay selected.

#include "editor/tools/mouse_tools.h"

// Refused, with a message, where there is no object or where it has several textures.
void ToggleMappingMarks(EditorProgram& program);

bool IsMarkingByMapping(const MousePass& pass);
PassGoes ApplyMappingMarks(MousePass& pass);
