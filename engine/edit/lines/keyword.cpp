#include "engine/edit/lines/keyword.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/scene/scene_record.h"
#include "platform/basics/text_numbers.h"

#define KEYWORD_FILE(function) std::span<const Keyword> function();
#include "engine/edit/lines/keyword_files.inc"
#undef KEYWORD_FILE

namespace {

std::vector<Keyword> CollectKeywords() {
    const std::vector<std::span<const Keyword>> files = {
#define KEYWORD_FILE(function) function(),
#include "engine/edit/lines/keyword_files.inc"
#undef KEYWORD_FILE
    };
    std::vector<Keyword> rows;
    for (const std::span<const Keyword> file : files) {
        rows.insert(rows.end(), file.begin(), file.end());
    }
    std::ranges::sort(rows, {}, &Keyword::phrase);
    return rows;
}

} // namespace

std::string_view KeywordCall::Word(int index) const {
    return index < std::ssize(words) ? words[index] : std::string_view();
}

int KeywordCall::Int(int index, int valueIfNone) const {
    return ParseInt(Word(index), valueIfNone);
}

float KeywordCall::Float(int index, float valueIfNone) const {
    std::string word(Word(index));
    std::ranges::replace(word, ',', '.'); // many people write it so
    const float value = ParseFloat(word, valueIfNone);
    return std::isfinite(value) ? value : valueIfNone;
}

Vec3 KeywordCall::Point(int firstIndex) const {
    return {Float(firstIndex), Float(firstIndex + 1), Float(firstIndex + 2)};
}

std::string_view KeywordCall::Name(int index) const {
    // Up to the last parenthesis, as names of files may hold some of their own.
    const std::string_view word = Word(index);
    const size_t open = word.find('('), close = word.rfind(')');
    const bool isEnclosed = close != std::string_view::npos && open < close;
    return isEnclosed ? word.substr(open + 1, close - open - 1) : word;
}

bool KeywordCall::Has(std::string_view word) const {
    return std::ranges::find(words, word) != words.end();
}

KeywordCall KeywordCall::Numbers() const {
    KeywordCall numbers = *this;
    std::erase_if(numbers.words, [](std::string word) {
        std::ranges::replace(word, ',', '.'); // as Float reads it
        return std::isnan(ParseFloat(word, std::numeric_limits<float>::quiet_NaN()));
    });
    return numbers;
}

Outcome RunOnCurrent(KeywordHandler handler, Edit& edit, const KeywordCall& call) {
    const ScopedValue current(edit.scene.multiSelectMode, false);
    return handler(edit, call);
}

std::span<const Keyword> AllKeywords() {
    static const std::vector<Keyword> rows = CollectKeywords();
    return rows;
}
