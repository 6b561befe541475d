#pragma once

// Small languages of the editor, such as those of generators, formulas and panels. They are the
// script language with a table of their own in the place of the game's.
//
// Compile a text with OPEN, LOOP and CLOSE, put the inputs into named variables (NamedFloat) or
// globals (FindGlobalVariable), run a function with RunScriptFunction and read the globals.

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/script/api.h"

struct ScriptState;

// It stays where it is, and outlives its programs.
struct AuxiliaryLanguage {
    // The capacity is the most variables of a program, and of each of its functions. The texts of
    // the entries must outlive the language.
    AuxiliaryLanguage(std::span<const ScriptNameEntry> constants,
                      std::span<const ScriptApiEntry> functions, int capacity = maximumVariables);
    AuxiliaryLanguage(const AuxiliaryLanguage&) = delete;
    AuxiliaryLanguage& operator=(const AuxiliaryLanguage&) = delete;

    ScriptApi api;
    ScriptNames names;
    int capacity;
};

struct AuxiliaryProgram {
    std::unique_ptr<ScriptProgram> program; // null: there were errors
    std::vector<std::string> errors;        // the caller shows them, or not
};

AuxiliaryProgram CompileAuxiliaryProgram(AuxiliaryLanguage& language, ScriptState& state,
                                         std::string_view text);
