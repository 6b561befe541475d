#pragma once

// One frame of the editor: all that is advanced, drawn and answered, in its order.

struct EditorProgram;

// For a screen of so many pixels. Presents the picture, and asks for the next frame while something
// moves. False: device.error says why nothing can be drawn any more.
[[nodiscard]] bool DrawEditorFrame(EditorProgram& program, int width, int height);

// Once, before the first frame. Without it the view has the whole width.
void AddEditorPanels(EditorProgram& program);
