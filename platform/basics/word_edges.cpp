#include "platform/basics/word_edges.h"

#include <algorithm>

#include "platform/basics/text_scan.h"

namespace {

bool IsInWord(std::string_view text, size_t position) {
    return position < text.size() && text[position] != 0 && !IsBlank(text[position]);
}

} // namespace

size_t StartOfWord(std::string_view text, size_t position) {
    position = std::min(position, text.size());
    while (position > 0 && !IsInWord(text, position)) {
        position--;
    }
    while (position > 0 && IsInWord(text, position)) {
        position--;
    }
    return IsInWord(text, position) ? position : position + 1;
}

size_t EndOfWord(std::string_view text, size_t position) {
    while (position < text.size() && !IsInWord(text, position)) {
        position++;
    }
    while (IsInWord(text, position)) {
        position++;
    }
    return position;
}

std::optional<std::string_view> TextBetweenMarkers(std::string_view text, std::string_view start,
                                                   std::string_view end) {
    const size_t from = text.find(start);
    if (from == std::string_view::npos) {
        return std::nullopt;
    }
    text.remove_prefix(from + start.size());
    const size_t length = text.find(end);
    return length == std::string_view::npos ? std::nullopt : std::optional(text.substr(0, length));
}
