#pragma once

// All textures of the project over the 3D view, as large as they are to each other. The pointer
// chooses one and shows its number and sizes; with Shift its relief. Escape closes it.

struct EditorProgram;

// Nothing while a game runs or a script is edited.
void ToggleTextureGallery(EditorProgram& program);
void DrawTextureGallery(EditorProgram& program);
