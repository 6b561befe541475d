#pragma once

// Whether a newer version of the program exists. The settings' updateAddress names a page, over
// https, whose first number with dots is the newest version. Without one nothing is asked.

#include <string_view>

struct EditorProgram;

bool AnnouncesNewerVersion(std::string_view page, std::string_view ownVersion);

// Once a day at most, in the background. The user is told if there is one.
void CheckForUpdate(EditorProgram& program);
