#pragma once

// The menu of the right mouse button.

#include <optional>

#include "editor/commands/menu_tree.h"

struct EditorProgram;

// For where the pointer is. Nothing: the button has another use now.
std::optional<ContextMenu> ChooseContextMenu(EditorProgram& program);

// At the end of a frame: opens it if the button was released, and nobody has taken that.
void OpenContextMenuOnRelease(EditorProgram& program);
