#pragma once

// The text and memory functions of the language itself.

#include <string>
#include <string_view>

#include "engine/script/program.h"

// Among the bits for numbers of a sprintf whose format is known only when the script runs: behind
// each number stands what it is for %d.
constexpr uint32_t intsBesideNumbers = 1u << 31;

struct StringBuiltin {
    ScriptFunction function; // takes what it gets, like one declared with "..."
    bool writes = false;     // into its first argument
    bool formats = false;    // its second argument says what the others are
    int firstTarget = -1;    // from this argument on, numbers come back in the arguments' cells
};

// Null: there is none of that name.
const StringBuiltin* FindStringBuiltin(std::string_view name);

// The letters of a format for sprintf, one for each value that it takes: "dfs".
std::string FormatLetters(std::string_view format);

// Remembers the arguments of the function that runs.
const ScriptFunction& KeepArgumentsBuiltin();

// "s = t", and "if (s)" for string variables.
const ScriptFunction& AssignTextBuiltin();
const ScriptFunction& HasTextBuiltin();
