#pragma once

// What the keys of the main window do, for all modes: one table says which. Only tools that read
// held keys have a table of their own (tool_keys.h), which goes before it, and so do the editors of
// texts.

#include "editor/state/editor_program.h"

// True: the key had a shortcut, which has run.
bool RunShortcut(EditorProgram& program, const KeyEvent& event);

// With each frame: the keys that act for as long as they are held.
void RunHeldKeys(EditorProgram& program);

// Space was held for a variant of something else: its release opens no attributes.
void SpendSpace(EditorProgram& program);
