#pragma once

// The dialog "Textures": shows the textures of the project and works on them. What its buttons do
// is seen at once and is one undo step, which "Forget" takes back.

#include "editor/dialog_kit/dialog_flow.h"
#include "engine/edit/textures/texture_assignment.h"

struct EditorProgram;

// The command "Texture Modifier". -1: it starts with the first one.
DialogFlow TexturesDialog(EditorProgram& program, int id, int texture = -1);

// The same with the button "Set", which gives the chosen texture to the assignment's target.
DialogFlow TextureSetDialog(EditorProgram& program, int id, TextureAssignment assignment);
