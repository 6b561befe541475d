#pragma once

// The texts of the panels "Informations" and "Contextual Informations".

struct EditorProgram;

// In each frame. Closed panels cost nothing.
void DrawInformationsPanel(EditorProgram& program);
