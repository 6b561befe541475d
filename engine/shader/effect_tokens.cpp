#include "engine/shader/effect_tokens.h"

#include <algorithm>

#include "platform/basics/text_scan.h"

namespace {

bool IsDigit(char character) {
    return character >= '0' && character <= '9';
}

bool IsNameLetter(char character) {
    return (character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z') ||
           character == '_' || IsDigit(character);
}

// Digits with points, and an f if nothing follows that would make it a name: the 4 of "4WORLD" is
// a number of its own.
size_t NumberLength(std::string_view text) {
    size_t length = 0;
    while (length < text.size() && (IsDigit(text[length]) || text[length] == '.')) {
        length++;
    }
    const auto isName = [&](size_t at) { return at < text.size() && IsNameLetter(text[at]); };
    return text.substr(length, 1) == "f" && !isName(length + 1) ? length + 1 : length;
}

size_t SignLength(std::string_view text) {
    constexpr std::string_view doubles[] = {
        "+=", "-=", "*=", "/=", "<=", ">=", "==", "!=", "&&", "||"};
    return std::ranges::find(doubles, text.substr(0, 2)) != std::end(doubles) ? 2 : 1;
}

// A '[' stands for an index or begins the head of the next section.
bool IsSectionHead(const std::vector<EffectToken>& before, int line) {
    return before.empty() || before.back() == ";" || before.back() == "}" ||
           before.back().line < line;
}

void Advance(EffectReader& reader, size_t count) {
    const std::string_view passed = reader.text.substr(reader.position, count);
    reader.line += static_cast<int>(std::ranges::count(passed, '\n'));
    reader.position += passed.size();
}

} // namespace

std::string WithoutComments(std::string_view source) {
    std::string text(source);
    bool comment = false;
    for (size_t i = 0; i < text.size(); i++) {
        comment = text[i] != '\n' && (comment || text[i] == '#' || source.substr(i, 2) == "//");
        if (comment) {
            text[i] = ' ';
        }
    }
    return text;
}

void SkipBlanks(EffectReader& reader) {
    size_t end = reader.position;
    while (end < reader.text.size() && IsBlank(reader.text[end])) {
        end++;
    }
    Advance(reader, end - reader.position);
}

std::string_view NextWord(EffectReader& reader) {
    SkipBlanks(reader);
    const size_t start = reader.position;
    while (reader.position < reader.text.size() && !IsBlank(reader.text[reader.position])) {
        reader.position++;
    }
    return reader.text.substr(start, reader.position - start);
}

bool NextStatement(EffectReader& reader, std::string_view& statement) {
    const size_t end = reader.text.find(';', reader.position);
    if (end == std::string_view::npos) {
        return false;
    }
    statement = reader.text.substr(reader.position, end - reader.position);
    Advance(reader, statement.size() + 1);
    return true;
}

std::vector<EffectToken> ReadEffectTokens(EffectReader& reader) {
    std::vector<EffectToken> tokens;
    for (;;) {
        SkipBlanks(reader);
        const std::string_view rest = reader.text.substr(reader.position);
        if (rest.empty() || (rest[0] == '[' && IsSectionHead(tokens, reader.line))) {
            tokens.push_back({EffectToken::Kind::End, reader.line, rest.substr(0, 0)});
            return tokens;
        }
        EffectToken token{EffectToken::Kind::Sign, reader.line, {}};
        size_t length = 0;
        if (IsDigit(rest[0]) || (rest[0] == '.' && rest.size() > 1 && IsDigit(rest[1]))) {
            token.kind = EffectToken::Kind::Number;
            length = NumberLength(rest);
        } else if (IsNameLetter(rest[0])) {
            token.kind = EffectToken::Kind::Name;
            length = std::ranges::find_if_not(rest, IsNameLetter) - rest.begin();
        } else {
            length = SignLength(rest);
        }
        token.text = rest.substr(0, length);
        tokens.push_back(token);
        reader.position += length;
    }
}
