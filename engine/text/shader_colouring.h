#pragma once

// In which colour each character of an effect's source is shown.

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/text/script_colouring.h"

// The values index shaderColours.
enum class ShaderColour : uint8_t {
    Plain = 0,
    Number = 1,
    Quoted = 2,  // and functions, registers and the words of render states
    Message = 3, // all of a pane that only shows what a compiler says
    Member = 4,
    Operator = 5, // and sections, declarations and what stands between two '$'
    Type = 6,     // and control words
    Comment = 9,
};
extern const std::array<TextColour, 10> shaderColours;

ShaderColour ClassifyShaderCharacter(std::string_view line, int column);
void ColourShaderLine(std::string_view line, std::vector<ShaderColour>& colours);

// Who proposes words: of two with the same beginning the debuggers prefer the shorter one.
enum class ShaderWordOrder { Editor, Debuggers };

// The first known word that begins with this one; empty: there is none.
std::string_view ShaderWordCompletion(std::string_view prefix,
                                      ShaderWordOrder order = ShaderWordOrder::Editor);
