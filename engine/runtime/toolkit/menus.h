#pragma once

// Menu bars, the menus that they open, menus at the pointer, and the tool bar.

#include "engine/runtime/toolkit/toolkit_drawing.h"

// With all menus that are open below it. An entry that the user chooses becomes
// windowing.resultCode. True: the pointer is on one of them.
bool DrawMenu(Toolkit& toolkit, float x, float y, ScriptMenu& menu);
// The same answer without drawing.
bool IsPointerOverMenu(Toolkit& toolkit, float x, float y, ScriptMenu& menu);

// At the pointer, where it has room.
void OpenContextualMenu(Toolkit& toolkit, int menu);
// Also scrolls them back to their starts.
void CloseMenuTree(Toolkit& toolkit, ScriptMenu& menu);
void CloseSubMenus(Toolkit& toolkit, ScriptMenu& menu);

// The id of the tool that was clicked; -1: none.
int DrawToolbar(Toolkit& toolkit, float interfaceScale);
