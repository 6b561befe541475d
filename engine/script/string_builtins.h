#pragma once

// The text and memory functions of the language itself.

#include <string_view>

#include "engine/script/program.h"

struct StringBuiltin {
    ScriptFunction function; // takes what it gets, like one declared with "..."
    bool writes = false;     // into its first argument
    int firstTarget = -1;    // from this argument on, numbers come back in the arguments' cells
};

// Null: there is none of that name.
const StringBuiltin* FindStringBuiltin(std::string_view name);

// "s = t", and "if (s)" for string variables.
const ScriptFunction& AssignTextBuiltin();
const ScriptFunction& HasTextBuiltin();
