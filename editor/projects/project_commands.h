#pragma once

// Project files that are dropped on the window.

#include "editor/projects/project_opening.h"

// The first bank of textures among them, and then the first project, which may use it.
void DoOpenDroppedFiles(EditorProgram& program, const std::vector<std::string>& paths);
