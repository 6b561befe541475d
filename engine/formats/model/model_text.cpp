#include "engine/formats/model/model_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "engine/formats/model/byte_reader.h"
#include "engine/formats/model/model_files.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/utf8.h"

namespace {

bool EndsWord(char character) {
    return static_cast<uint8_t>(character) <= ' ';
}

void SkipBlanks(std::string_view& text) {
    text.remove_prefix(std::find_if_not(text.begin(), text.end(), EndsWord) - text.begin());
}

std::string Utf8FromUtf16(ByteReader reader) {
    std::string text;
    while (reader.Left() >= 2) {
        char32_t character = reader.Read<uint16_t>();
        if (character >= 0xD800 && character < 0xDC00) {
            character = 0x10000 + ((character & 0x3FF) << 10) + (reader.Read<uint16_t>() & 0x3FF);
        }
        AppendUtf8(text, character);
    }
    return text;
}

template <typename Number, typename... Format>
TextWriter& WriteNumber(TextWriter& writer, Number value, Format... format) {
    char digits[64];
    const char* end = std::to_chars(digits, std::end(digits), value, format...).ptr;
    return writer << std::string_view(digits, end - digits);
}

} // namespace

std::string_view ModelText(std::span<const uint8_t> bytes, std::string& storage) {
    const std::string_view text = TextOfBytes(bytes);
    if (text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF")) {
        storage = Utf8FromUtf16({.bytes = bytes.subspan(2), .bigEndian = bytes[0] == 0xFE});
        return storage;
    }
    return text.substr(text.starts_with("\xEF\xBB\xBF") ? 3 : 0);
}

std::string_view TakeLine(std::string_view& text) {
    const auto end =
        std::find_if(text.begin(), text.end(), [](char c) { return c == '\n' || c == '\r'; });
    const std::string_view line = text.substr(0, end - text.begin());
    text.remove_prefix(line.size());
    text.remove_prefix(text.starts_with('\r') ? 1 : 0);
    text.remove_prefix(text.starts_with('\n') ? 1 : 0);
    return line;
}

std::string_view TakeWord(std::string_view& text) {
    SkipBlanks(text);
    const std::string_view word =
        text.substr(0, std::find_if(text.begin(), text.end(), EndsWord) - text.begin());
    text.remove_prefix(word.size());
    return word;
}

std::optional<float> TakeFloat(std::string_view& text) {
    SkipBlanks(text);
    const std::optional<double> value = TakeDouble(text);
    return value ? std::optional(static_cast<float>(*value)) : std::nullopt;
}

std::optional<Vec3> TakeVec3(std::string_view& text) {
    const std::optional<float> x = TakeFloat(text), y = TakeFloat(text), z = TakeFloat(text);
    return x && y && z ? std::optional(Vec3{*x, *y, *z}) : std::nullopt;
}

std::string_view TrimBlanks(std::string_view text) {
    SkipBlanks(text);
    while (!text.empty() && EndsWord(text.back())) {
        text.remove_suffix(1);
    }
    return text;
}

std::string ModelName(std::string_view name) {
    return ToUtf8(name.substr(0, name.find('\0')));
}

std::string CleanModelTextLine(std::string_view line) {
    std::string name = ModelName(TrimBlanks(line));
    std::replace_if(name.begin(), name.end(), EndsWord, ' ');
    return name;
}

std::string MakeUniqueModelName(const std::string& name, std::map<std::string, int>& taken) {
    std::string unique = name;
    while (!taken.try_emplace(unique, 0).second) {
        unique = name + std::to_string(taken[name]++);
    }
    return unique;
}

std::string PathOfUri(std::string_view uri) {
    constexpr std::string_view scheme = "file://";
    uri.remove_prefix(uri.starts_with(scheme) ? scheme.size() : 0);
    std::string path;
    for (size_t i = 0; i < uri.size(); i++) {
        const std::vector<uint8_t> escaped = BytesOfHex(uri.substr(i + 1, uri[i] == '%' ? 2 : 0));
        path += escaped.empty() ? uri[i] : static_cast<char>(escaped[0]);
        i += 2 * escaped.size();
    }
    return ModelName(path);
}

std::vector<uint8_t> BytesOfHex(std::string_view digits) {
    std::vector<uint8_t> bytes;
    for (size_t i = 0; i + 1 < digits.size(); i++) {
        const char* pair = &digits[i];
        if (uint8_t byte = 0; std::from_chars(pair, pair + 2, byte, 16).ptr == pair + 2) {
            bytes.push_back(byte);
            i++;
        }
    }
    return bytes;
}

TextWriter& TextWriter::operator<<(std::string_view text) {
    bytes.insert(bytes.end(), text.begin(), text.end());
    return *this;
}

TextWriter& TextWriter::operator<<(char character) {
    bytes.push_back(static_cast<uint8_t>(character));
    return *this;
}

TextWriter& TextWriter::operator<<(int value) {
    return WriteNumber(*this, value);
}

TextWriter& TextWriter::operator<<(size_t value) {
    return WriteNumber(*this, value);
}

TextWriter& TextWriter::operator<<(float value) {
    // Old programs read no exponents. Adding 0 makes 0 of -0.
    return WriteNumber(*this, value + 0.0f, std::chars_format::fixed);
}

TextWriter& TextWriter::operator<<(double value) {
    constexpr double mostForFloats = 10000;
    constexpr int decimals = 6;
    if (std::abs(value) < mostForFloats) {
        return *this << static_cast<float>(value);
    }
    std::string digits = FormatFixed(value, decimals);
    digits.erase(digits.find_last_not_of('0') + 1);
    return *this << std::string_view(digits).substr(0, digits.size() - digits.ends_with('.'));
}

TextWriter& TextWriter::operator<<(const Vec2& value) {
    return *this << value.x << ' ' << value.y;
}

TextWriter& TextWriter::operator<<(const Vec3& value) {
    return *this << value.x << ' ' << value.y << ' ' << value.z;
}

TextWriter& TextWriter::operator<<(const std::array<double, 3>& value) {
    return *this << value[0] << ' ' << value[1] << ' ' << value[2];
}

std::string NameAsWord(std::string_view name) {
    std::string word = ModelName(name);
    std::replace_if(
        word.begin(), word.end(), [](char c) { return EndsWord(c) || c == '"'; }, '_');
    return word;
}
