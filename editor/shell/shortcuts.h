#pragma once

// The keys of the main window. Those that a single tool, panel or editor reads are not here.

#include "editor/state/editor_program.h"

// True: the key had a shortcut, which has run.
bool RunShortcut(EditorProgram& program, const KeyEvent& event);

// With each frame: the keys that act for as long as they are held.
void RunHeldKeys(EditorProgram& program);
