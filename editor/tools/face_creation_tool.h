#pragma once

// Three clicks on vertices add a face to the current object. They may be those of the second
// object, which are then copied. The right button forgets what was clicked.

#include "editor/tools/mouse_tools.h"

bool IsCreatingFaces(const MousePass& pass);
PassGoes ApplyCreateFacesTool(MousePass& pass);
