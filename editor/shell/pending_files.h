#pragma once

// Files that are dropped on the window, or named on the command line.

#include <string>
#include <vector>

struct EditorProgram;

// A project is opened and a picture becomes a texture. Of two files only the first counts, unless
// they are a project and the bank of its textures. Tells the user when nothing can be done.
void ProcessPendingFiles(EditorProgram& program, const std::vector<std::string>& paths);
