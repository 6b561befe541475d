#pragma once

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

// "Mapper Painting": gives the current object a map and a texture to paint on, as one undo step
// with this id, and then starts to paint.
DialogFlow PaintingPreparationDialog(EditorProgram& program, int id);
