#pragma once

// Compile errors about a name that means nothing, with the nearest name that does.

#include <string>
#include <string_view>

#include "engine/script/program.h"

std::string FunctionNameHint(const ScriptProgram& program, std::string_view message,
                             std::string_view name);
std::string VariableNameHint(const ScriptFunction& function, std::string_view message,
                             std::string_view name);
// Only structures are proposed.
std::string StructVariableHint(const ScriptFunction& function, std::string_view message,
                               std::string_view name);
