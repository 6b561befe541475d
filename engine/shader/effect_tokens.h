#pragma once

// The text of an effect source, read from the front, and its code cut into names, numbers and
// signs. Nothing is copied: what comes out points into the text.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct EffectReader {
    std::string_view text;
    size_t position = 0;
    int line = 0; // of the position, counted from 0
};

// The source with blanks in place of comments, which run from '#' or "//" to the end of their line.
std::string WithoutComments(std::string_view source);

void SkipBlanks(EffectReader& reader);

// Up to the next blank; empty at the end of the text.
std::string_view NextWord(EffectReader& reader);

// Up to the next ';', which is skipped. False: there is none, and the reader stays.
[[nodiscard]] bool NextStatement(EffectReader& reader, std::string_view& statement);

struct EffectToken {
    enum class Kind : uint8_t { End, Name, Number, Sign };

    Kind kind = Kind::End;
    int line = 0;
    std::string_view text; // of an end: the empty text behind the last token

    bool operator==(std::string_view other) const { return text == other; }
};

// The code up to the next section head, or to the end. The last token is the end.
std::vector<EffectToken> ReadEffectTokens(EffectReader& reader);
