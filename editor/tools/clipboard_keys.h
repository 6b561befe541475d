#pragma once

// Copies objects through the desktop's clipboard, also to other tabs and other running editors.

struct EditorProgram;

// The marked ones, or else the current one.
void CopyObjectsToClipboard(EditorProgram& program);
void PasteClipboardObjects(EditorProgram& program);
