#pragma once

// Script files, plain or packed.

#include <optional>
#include <string>
#include <string_view>

// No value: the file can't be read or is damaged.
std::optional<std::string> ReadScriptFile(std::string_view path);
