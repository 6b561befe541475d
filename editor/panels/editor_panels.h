#pragma once

// The editor's own panels in the column at the right.

#include <functional>

struct EditorProgram;

// Once, before the first frame. The function tells whether a command has a row: see
// panel_buttons.h.
void BuildEditorPanels(EditorProgram& program, const std::function<bool(int id)>& commandExists);

// A tab's share: the slider "Dist".
struct ChosenViewDistance {
    int pixels = 0; // from the eye to the screen; 0: as the window's size has it
};

// In each frame, before the column is drawn. Does nothing if no panels were built.
void SyncEditorPanels(EditorProgram& program);

// Ctrl with the arrows and the page keys steps from panel to panel while the pointer is on the
// column. It takes these keys.
void ScrollPanelsByKeys(EditorProgram& program);

// Shows this key of the scene's animation, or the last one, which becomes the current key. Nothing
// happens while a game runs.
void ShowAnimationKey(EditorProgram& program, int key);
