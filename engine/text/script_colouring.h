#pragma once

// In which colour each character of a script is shown.

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/text/script_structure.h"

struct ScriptApi;

// The values index scriptColours.
enum class ScriptColour : uint8_t {
    Plain = 0,
    Type = 1,
    Control = 2,
    Punctuation = 3,
    Number = 4,
    Operator = 5,
    Comment = 6, // and names that "#define" declares
    Quoted = 9,
    ApiName = 10,
    Function = 11, // of the engine, of the language or of the script itself
    Class = 12,    // "#class" and its names, and what stands between two '$'
    Escape = 13,
    Highlighted = 14, // the word that the editor looks up
};

struct TextColour {
    float r = 1, g = 1, b = 1;
    bool isSlanted = false;
};
extern const std::array<TextColour, 15> scriptColours;

// The names of the script API, once for a program. They outlive the API, which goes with its tab.
struct ScriptWords {
    std::unordered_map<std::string, ScriptColour, TextHash, std::equal_to<>> ofApi;
};
ScriptWords MakeScriptWords(const ScriptApi& api);

// Signatures of what the language itself knows. Those of methods begin with a blank.
std::span<const std::string_view> IntrinsicSignatures();
std::span<const std::string_view> MethodSignatures();
// The name in "int strlen(char* s)".
std::string_view NameOfSignature(std::string_view signature);

// Of a character that stands in no comment and no text.
ScriptColour ClassifyCharacter(const ScriptWords& words, const ScriptStructure& structure,
                               std::string_view line, int column);

// Of all characters of a line. `startsInComment`: see ScriptStructure.
void ColourScriptLine(const ScriptWords& words, const ScriptStructure& structure,
                      std::string_view line, bool startsInComment,
                      std::vector<ScriptColour>& colours);
