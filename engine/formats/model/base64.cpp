#include "engine/formats/model/base64.h"

#include <array>

#include "platform/basics/text_scan.h"

namespace {

constexpr std::array<int8_t, 256> digitValues = [] {
    constexpr std::string_view digits =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::array<int8_t, 256> values;
    values.fill(-1);
    for (size_t i = 0; i < digits.size(); i++) {
        values[static_cast<uint8_t>(digits[i])] = static_cast<int8_t>(i);
    }
    return values;
}();

} // namespace

std::optional<std::vector<uint8_t>> DecodeBase64(std::string_view text) {
    std::vector<uint8_t> bytes;
    bytes.reserve(text.size() / 4 * 3 + 2);
    uint32_t bits = 0;
    int bitCount = 0;
    for (const char character : text) {
        const int value = digitValues[static_cast<uint8_t>(character)];
        if (value >= 0) {
            bits = bits << 6 | value;
            bitCount += 6;
            if (bitCount >= 8) {
                bitCount -= 8;
                bytes.push_back(static_cast<uint8_t>(bits >> bitCount));
            }
        } else if (character == '=') {
            bitCount = 0;
        } else if (!IsBlank(character)) {
            return std::nullopt;
        }
    }
    return bytes;
}
