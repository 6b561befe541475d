#pragma once

// HLSL text cut into words, numbers and signs.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct HlslToken {
    std::string_view text; // a single letter, unless it is a word or a number
    size_t offset = 0;     // in the source
    size_t partner = 0;    // of a bracket: index of the token that closes or opens it
};

struct HlslProblem {
    size_t offset = 0; // in the source
    std::string text;
};

// Leaves out blanks, comments and preprocessor lines.
std::vector<HlslToken> ReadHlslTokens(std::string_view source);

// Pairs the brackets. A problem: they don't match, or the text is nested so deeply that glslang
// could run out of stack.
std::optional<HlslProblem> PairHlslBrackets(std::vector<HlslToken>& tokens);

bool IsHlslWord(std::string_view token);

// "(line,column): text", counted from 1.
std::string HlslMessage(std::string_view source, const HlslProblem& problem);
