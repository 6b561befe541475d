#pragma once

// Whether a newer version of the program exists. The file brackfen.update tells it, on the web
// server that the settings name as updateAddress. Without one nothing is asked.

#include <string_view>

struct EditorProgram;

// By the first three numbers; the last one is a year.
bool AnnouncesNewerVersion(std::string_view file, std::string_view ownVersion);

// Once a day at most, in the background. The user is told if there is one.
void CheckForUpdate(EditorProgram& program);
