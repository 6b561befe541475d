#pragma once

// While a game runs, a list over the 3D view in which the values can be tuned that its script has
// published. After each change the clipboard has them as lines of script.

#include <string>

struct EditorProgram;

// Shows the list, or hides it. `showsGeneral`: with the scene's own colours. Nothing happens while
// the script has published nothing and these aren't wanted.
void TogglePublicParameters(EditorProgram& program, bool showsGeneral);

// Within the frame's flat drawing. It also serves the mouse.
void DrawPublicParameters(EditorProgram& program);

std::string PublicParametersAsScript(EditorProgram& program);
