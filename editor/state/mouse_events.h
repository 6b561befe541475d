#pragma once

// Gathers what a window tells of the mouse into the input of the next frame.

#include "editor/state/editor_input.h"
#include "platform/ui/main_window.h"

void AddMouseEvent(EditorInput& input, const MouseEvent& event);
