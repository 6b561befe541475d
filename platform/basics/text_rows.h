#pragma once

// Texts that are shown where they have to be broken by hand.

#include <string_view>
#include <vector>

// The lines of a UTF-8 text. One of more bytes than this goes on in further rows, from a blank on
// if there is one. The rows borrow from the text.
std::vector<std::string_view> BreakIntoRows(std::string_view text, size_t longest);
