#pragma once

// Single lines of text along the lower edge of the 3D view. Draw them with the full viewport.

struct EditorProgram;

// What Undo would take back.
void DrawUndoLabel(EditorProgram& program);
void DrawDebugModeLabel(EditorProgram& program);

// After objects were moved, made or deleted: asks whether the animation is to start from where they
// are now, and does that at a click. Objects that it doesn't move stay there. Without keys to keep
// it doesn't ask.
void RunAnimationPrompt(EditorProgram& program);
