#pragma once

// What the language's functions are on hardware without a shading language: instructions with
// three targets in mind, Direct3D 9 and ARB assembly and the emulator's records.
//
//   $d        the destination
//   $0 $1 ... the arguments
//   $t $u     temporary registers
//   $[name]   a constant that every effect has

#include <string_view>

struct AssemblyFunction {
    std::string_view name; // several with blanks between them
    std::string_view text;
    std::string_view emulatorText = {}; // empty: the same text
};

// Null: this hardware doesn't have it.
const AssemblyFunction* FindAssemblyFunction(std::string_view name);
