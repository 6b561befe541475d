#pragma once
// Words behind the numbers of a journal line, for the options that the plain keyword doesn't have.
#include <string>
#include <string_view>

// The line was written by a menu command, which does more or other things than its keyword.
constexpr std::string_view menuWord = "MENU";

// The word with a blank before it, or nothing.
inline std::string WordIf(bool condition, std::string_view word) {
    return condition ? " " + std::string(word) : "";
}

// A text with blanks stays one word in parentheses.
inline std::string AsOneWord(const std::string& text) {
    return text.find(' ') != std::string::npos ? "(" + text + ")" : text;
}

inline std::string FromOneWord(std::string_view word) {
    const bool isEnclosed =
        word.starts_with('(') && word.ends_with(')') && word.find(' ') != std::string_view::npos;
    return std::string(isEnclosed ? word.substr(1, word.size() - 2) : word);
}
