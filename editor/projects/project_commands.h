#pragma once

// Project files that are dropped on the window, or named on the command line.

#include "editor/projects/project_opening.h"

// By its ending. One that was saved without is known by its content.
bool IsProjectFile(const std::string& path);

// The first bank of textures among them, and then the first project, which may use it.
void DoOpenDroppedFiles(EditorProgram& program, const std::vector<std::string>& paths);
