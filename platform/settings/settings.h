#pragma once

// Small values that programs remember or tell each other, such as the program's folder. They lie in
// a text file with a line "name = value" for each, in the user's settings folder.

#include <map>
#include <string>
#include <string_view>

using Settings = std::map<std::string, std::string>;

// Empty when there is no such file. Lines without a name are skipped.
Settings ReadSettings(std::string_view path);

// Replaces the whole file. Names may hold no "=", line end or blanks at their ends; values may hold
// anything.
[[nodiscard]] bool SaveSettings(std::string_view path, const Settings& settings);
