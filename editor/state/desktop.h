#pragma once

// Pages, pictures and folders that other programs of the desktop show.

#include <string>
#include <string_view>

struct EditorProgram;

// Opens it with what the user chose for its kind. When nothing opens it the message is shown, maybe
// seconds later.
void OpenOutside(EditorProgram& program, std::string_view target, const std::string& message);
