#include "platform/basics/text_scan.h"

#include <algorithm>
#include <cassert>

namespace {

std::optional<std::string_view> TextInside(std::string_view text, char opening, char closing) {
    const size_t start = text.find(opening);
    int depth = 0;
    for (size_t i = start; i < text.size(); i++) {
        depth += text[i] == opening;
        depth -= text[i] == closing;
        if (depth == 0) {
            return text.substr(start + 1, i - start - 1);
        }
    }
    return std::nullopt;
}

} // namespace

bool IsBlank(char character) {
    return character == ' ' || character == '\t' || character == '\r' || character == '\n';
}

std::string StripBlanks(std::string_view text) {
    std::string result(text);
    std::erase_if(result, IsBlank);
    return result;
}

std::string UpperCaseText(std::string_view text) {
    std::string result(text);
    for (char& character : result) {
        if (character >= 'a' && character <= 'z') {
            character = static_cast<char>(character - 'a' + 'A');
        }
    }
    return result;
}

std::optional<std::string_view> NextTokenUntil(std::string_view text, size_t& position,
                                               char delimiter) {
    if (position >= text.size()) {
        return std::nullopt;
    }
    const size_t end = std::min(text.find(delimiter, position), text.size());
    const std::string_view token = text.substr(position, end - position);
    position = std::min(end + 1, text.size());
    return token;
}

std::optional<std::string_view> NextTextLine(std::string_view text, size_t& position) {
    return NextTokenUntil(text, position, '\n');
}

std::optional<std::string_view> TextInsideBrackets(std::string_view text) {
    return TextInside(text, '[', ']');
}

std::optional<std::string_view> TextInsideParentheses(std::string_view text) {
    return TextInside(text, '(', ')');
}

void ReplaceParts(std::string& text, const std::vector<TextReplacement>& replacements) {
    if (replacements.empty()) {
        return;
    }
    std::string replaced;
    size_t copied = 0;
    for (const TextReplacement& replacement : replacements) {
        const size_t start = replacement.part.data() - text.data();
        assert(start >= copied && start + replacement.part.size() <= text.size());
        replaced.append(text, copied, start - copied).append(replacement.text);
        copied = start + replacement.part.size();
    }
    text = replaced.append(text, copied);
}
