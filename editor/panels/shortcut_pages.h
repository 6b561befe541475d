#pragma once

// The panel "Keyboard shortcuts", which has a page for each mode.

struct EditorProgram;

void UpdateKeyboardShortcutsPanel(EditorProgram& program);
