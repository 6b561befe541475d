#include "engine/text/text_words.h"

#include <algorithm>

namespace {

template <class Test>
std::string_view RunAt(std::string_view text, int index, Test belongs) {
    const int size = static_cast<int>(text.size());
    if (index < 0 || index >= size || !belongs(text[index])) {
        return {};
    }
    int start = index, end = index + 1;
    while (start > 0 && belongs(text[start - 1])) {
        start--;
    }
    while (end < size && belongs(text[end])) {
        end++;
    }
    return text.substr(start, end - start);
}

// Of the word that ends at the column; -1: none does.
int StartOfWordBefore(std::string_view line, int column) {
    column = std::min(column, static_cast<int>(line.size()));
    if (column <= 0 || CommentStart(line) + 1 < static_cast<size_t>(column)) {
        return -1;
    }
    int start = column - 1;
    if (!IsWordCharacter(line[start]) && line[start] != '.') {
        return -1;
    }
    while (start > 0 && IsWordCharacter(line[start - 1])) {
        start--;
    }
    return start;
}

} // namespace

bool IsLetter(char character) {
    return (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z');
}

bool IsDigit(char character) {
    return character >= '0' && character <= '9';
}

bool IsWordCharacter(char character) {
    return IsLetter(character) || IsDigit(character) || character == '_';
}

std::string_view IdentifierAtIndex(std::string_view text, int index) {
    return RunAt(text, index, IsWordCharacter);
}

std::string_view LetterWordAt(std::string_view text, int index) {
    return RunAt(text, index, IsLetter);
}

std::string_view AlnumWordAt(std::string_view text, int index) {
    return RunAt(text, index, [](char c) { return IsLetter(c) || IsDigit(c); });
}

std::string_view MemberWordAt(std::string_view text, int index) {
    const std::string_view word = LetterWordAt(text, index);
    const bool isMember = !word.empty() && word.data() > text.data() && *(word.data() - 1) == '.';
    return isMember ? word : std::string_view();
}

std::string_view WordBeforeColumn(std::string_view line, int column) {
    const int start = StartOfWordBefore(line, column);
    return start < 0 ? std::string_view() : line.substr(start, column - start);
}

size_t CommentStart(std::string_view line) {
    char quote = 0; // that has been opened
    for (size_t i = 0; i < line.size(); i++) {
        const char c = line[i];
        if (quote != 0) {
            if (c == '\\') {
                i++;
            } else if (c == quote) {
                quote = 0;
            }
        } else if (c == '"' || c == '\'') {
            quote = c;
        } else if (c == '#' || (c == '/' && line.substr(i, 2) == "//")) {
            return i;
        }
    }
    return line.size();
}

size_t FindWordBeforeChar(std::string_view line, char character) {
    const size_t end = line.rfind(character);
    if (end == line.npos || end == 0) {
        return 0;
    }
    const size_t before = line.find_last_of(" \t*=", end - 1);
    return before == line.npos ? 0 : before + 1;
}

bool ContainsWord(std::string_view word, std::string_view text) {
    return text.find(word) != text.npos;
}

bool FuzzyContains(std::string_view word, std::string_view text) {
    constexpr size_t shortestBeginning = 5;
    // A text that holds a longer beginning holds the shortest one, too.
    return ContainsWord(word.substr(0, std::min(word.size(), shortestBeginning)), text);
}

bool EqualIgnoringCase(char a, char b) {
    const auto upper = [](char c) {
        return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
    };
    return upper(a) == upper(b);
}
