#pragma once

// What the command line offers while a line is typed: keywords with the names of their arguments.

#include <span>
#include <string>
#include <string_view>

// In the order in which they are offered.
std::span<const std::string> OperationSyntaxTable();
// The first one that begins with the text. Empty: none does, or the text is empty.
std::string_view FindOperationCompletion(std::string_view text);
