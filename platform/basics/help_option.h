#pragma once

#include <algorithm>
#include <span>
#include <string_view>

// Whether the user only asks how the program is used.
inline bool AsksForHelp(int argumentCount, char** arguments) {
    return std::ranges::any_of(std::span(arguments, argumentCount), [](std::string_view argument) {
        return argument == "--help" || argument == "-h";
    });
}
