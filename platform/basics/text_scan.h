#pragma once

// Pieces of a text, byte by byte. What they return points into the text.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// A space, a tab or either character of a line end.
bool IsBlank(char character);

// The text without any blanks.
std::string StripBlanks(std::string_view text);

// With a to z in upper case; other letters stay.
std::string UpperCaseText(std::string_view text);

// What stands between the position and the next delimiter, behind which the position moves. Nothing
// when the position is the text's end. Of "x,,y" that is "x", "" and "y".
std::optional<std::string_view> NextTokenUntil(std::string_view text, size_t& position,
                                               char delimiter);

// The same for lines. A carriage return in front of the line end stays with its line.
std::optional<std::string_view> NextTextLine(std::string_view text, size_t& position);

// What the first bracket encloses, with all that is nested in it. Nothing: there is none, or it
// isn't closed.
std::optional<std::string_view> TextInsideBrackets(std::string_view text);
std::optional<std::string_view> TextInsideParentheses(std::string_view text);

// Another text for a part of one.
struct TextReplacement {
    std::string_view part;
    std::string text;
};
// The parts stand in this order, and don't overlap.
void ReplaceParts(std::string& text, const std::vector<TextReplacement>& replacements);
