#pragma once

#include <functional>

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

// "Mapper Painting": gives the current object a map and a texture to paint on, and then calls
// `paint`.
DialogFlow PaintingPreparationDialog(EditorProgram& program, std::function<void()> paint);
