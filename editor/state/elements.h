#pragma once

// Ready-made objects of the menu "Elements": the files "elements/NAME.3d" that ship with the
// program.

#include <string>
#include <string_view>
#include <vector>

constexpr int maximumElements = 32;

// The one at place n belongs to the command CommandId::FirstElement + n.
std::vector<std::string> ElementNames(std::string_view programFolder);
