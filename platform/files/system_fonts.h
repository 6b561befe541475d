#pragma once

// Font files that are installed on the machine.

#include <string>
#include <string_view>

// The path of the file with this name, in any letter case, in or below the system's font folders.
// Empty: there is none.
std::string FindSystemFont(std::string_view fileName);
