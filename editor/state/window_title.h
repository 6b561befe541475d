#pragma once

// The title of the main window.

#include <string_view>

struct EditorProgram;

// Names the work that is going on; without a text, the project of the shown tab.
void SetTitleProgress(EditorProgram& program, std::string_view text, int percent = 0);
