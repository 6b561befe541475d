#pragma once

// Where words begin and end. Blanks and zero bytes stand between them, and behind the text.

#include <optional>
#include <string_view>

// Of the word at or before the position.
size_t StartOfWord(std::string_view text, size_t position);
// Just behind the word at or after the position; the position itself at the text's end or beyond.
size_t EndOfWord(std::string_view text, size_t position);

// What stands between the first `start` and the next `end`. Nothing: one of them is missing.
std::optional<std::string_view> TextBetweenMarkers(std::string_view text, std::string_view start,
                                                   std::string_view end);
