#pragma once

// Puts all that a shader shares with the program and with the other stage where hlsl.h says. Left
// alone, glslang numbers inputs and outputs in the order of their declaration.

#include <string>

namespace glslang {
class TProgram;
}

// The program holds one linked stage. False: messages says why, in the form of glslang's own.
[[nodiscard]] bool PlaceShaderInterface(glslang::TProgram& program, std::string& messages);
