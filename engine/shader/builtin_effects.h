#pragma once

// The effects that the device draws with when a buffer has none of its own. Their sources ship with
// the program, in the folder "effects".

#include <optional>
#include <span>
#include <string>
#include <string_view>

struct BuiltinEffect {
    std::string_view name;
    bool compileAtDeviceInit; // false: when a draw first needs it
};

// In the order by which the device knows them. One name stands there twice: draws into two kinds of
// targets keep its parameters apart.
std::span<const BuiltinEffect> BuiltinEffects();

// Nothing: the program's files are incomplete.
std::optional<std::string> LoadBuiltinEffect(std::string_view programFolder, std::string_view name);
