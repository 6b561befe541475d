#pragma once

// Script files, plain or packed, and compiling them.

#include <optional>
#include <string>
#include <string_view>

#include "engine/script/compiler.h"

// The text in the code page of scripts. No value: the file can't be read or is damaged.
std::optional<std::string> ReadScriptFile(std::string_view path);
std::optional<std::string> DecodeScriptFile(std::vector<uint8_t> bytes);

// For scripts that include files from this folder.
ScriptCompiler MakeScriptCompiler(ScriptState& state, std::string_view folder);
