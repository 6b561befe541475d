#pragma once

// Where the 3D view, the column of panels and the strip of textures lie in what the GPU draws.

#include "editor/state/editor_program.h"

// Fills program.layout for a screen of so many pixels. With each frame.
void RelayoutWindows(EditorProgram& program, int width, int height);

// Whether the panels are drawn: the user wants them, and a game makes way for them only on request.
bool IsPanelColumnVisible(EditorProgram& program);
void TogglePanelColumn(EditorProgram& program);

// Before the panels are drawn. The user may put a picture behind them: "panels.png", beside the
// settings.
void CreatePanelTextures(EditorProgram& program);

// The tabs above the 3D view belong to none of them.
CursorRegion HitTestCursorRegion(const EditorLayout& layout, int x, int y);

// Draws go to the whole screen from now on; SetEditorView sends them to the 3D view.
void SetFullViewport(EditorProgram& program);
