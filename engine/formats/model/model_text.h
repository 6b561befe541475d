#pragma once

// Reading and writing the formats that are text. The Take functions take something off the front of
// a text; what they return points into it.

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/math/vectors.h"

// ---- Reading

// The bytes as text without a byte order mark. UTF-16 is converted, into the storage.
std::string_view ModelText(std::span<const uint8_t> bytes, std::string& storage);

// Without its end, which is a line feed, a carriage return or both.
std::string_view TakeLine(std::string_view& text);
// Up to the next blank, tab or line end; empty at the end of the text.
std::string_view TakeWord(std::string_view& text);
// No value: no number stands there. Beyond what a float holds, the number is infinite.
std::optional<float> TakeFloat(std::string_view& text);
std::optional<Vec3> TakeVec3(std::string_view& text);

std::string_view TrimBlanks(std::string_view text);
// In UTF-8, up to its first zero. What is no UTF-8 is read in the Windows code page.
std::string ModelName(std::string_view name);
// The rest of a line as a name: trimmed, with blanks for tabs, in UTF-8.
std::string CleanModelTextLine(std::string_view line);

// A name that is taken gets the first free number from 0 on. `taken` holds the next one to try.
std::string MakeUniqueModelName(const std::string& name, std::map<std::string, int>& taken);

// The path in a URI: without "file://", and with the characters for "%20" and the like.
std::string PathOfUri(std::string_view uri);
// Two digits for each byte; other characters are passed over.
std::vector<uint8_t> BytesOfHex(std::string_view digits);

// ---- Writing

// A float is written with the fewest digits that read back as the same.
class TextWriter {
public:
    TextWriter& operator<<(std::string_view text);
    TextWriter& operator<<(char character);
    TextWriter& operator<<(int value);
    TextWriter& operator<<(size_t value);
    TextWriter& operator<<(float value);
    // The same where floats are fine enough; far from the origin with up to six decimals.
    TextWriter& operator<<(double value);
    TextWriter& operator<<(const Vec2& value); // with blanks between the numbers
    TextWriter& operator<<(const Vec3& value);
    TextWriter& operator<<(const std::array<double, 3>& value);

    std::vector<uint8_t> bytes;
};

// The name with `_` for all that would end a word, a line or a quotation.
std::string NameAsWord(std::string_view name);
