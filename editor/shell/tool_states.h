#pragma once

// Which buttons of the tool bar can be used, and which are pressed. Both follow from the modes and
// the selection alone, so no command has to set a button.

#include <vector>

struct EditorProgram;

struct ToolState {
    int command = 0;
    bool enabled = true;
    bool pressed = false;
};

std::vector<ToolState> ToolbarButtonStates(EditorProgram& program);

// Shows them. A button whose command has no row can't be used either.
void UpdateToolbarButtonStates(EditorProgram& program);
