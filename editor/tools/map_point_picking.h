#pragma once

// While the window "Mapping Edition" is open: a click on a selected face, or F, selects its points
// in the window. Shift takes all selected faces in its plane, and Ctrl with F no others.

#include "editor/tools/mouse_tools.h"

bool IsPickingMapPoints(const MousePass& pass);
PassGoes PickMapPoints(MousePass& pass);
