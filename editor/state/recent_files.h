#pragma once

// The projects that the menu "Files" offers.

#include <string_view>

struct EditorProgram;

constexpr int firstRecentFileCommand = 1464; // to 1473

// After a project was opened or saved: its path comes first, and the menu shows it.
void AddRecentFile(EditorProgram& program, std::string_view path);
// After the menu was made.
void ShowRecentFiles(EditorProgram& program);
