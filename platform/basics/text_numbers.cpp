#include "platform/basics/text_numbers.h"

#include <charconv>
#include <cmath>
#include <limits>

namespace {

// Skips blanks and a plus sign, which std::from_chars does not take.
std::string_view SkipToNumber(std::string_view text) {
    const size_t start = text.find_first_not_of(" \t\r\n");
    text.remove_prefix(start == std::string_view::npos ? text.size() : start);
    if (text.size() > 1 && text[0] == '+' && text[1] != '-') {
        text.remove_prefix(1);
    }
    return text;
}

} // namespace

std::optional<double> TakeDouble(std::string_view& text) {
    const std::string_view number = SkipToNumber(text);
    double value = 0;
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), value);
    if (error == std::errc::invalid_argument) {
        return std::nullopt;
    }
    if (error == std::errc::result_out_of_range) {
        // from_chars leaves the value alone: tell too large from too small by the exponent's sign.
        const std::string_view digits = number.substr(0, static_cast<size_t>(end - number.data()));
        const bool tiny = digits.find("e-") != std::string_view::npos ||
                          digits.find("E-") != std::string_view::npos ||
                          digits.substr(0, 3).find("0.") != std::string_view::npos;
        value = tiny ? 0.0 : std::numeric_limits<double>::infinity();
        if (digits[0] == '-') {
            value = -value;
        }
    }
    text.remove_prefix(static_cast<size_t>(end - text.data()));
    return value;
}

std::optional<int> TakeInt(std::string_view& text) {
    const std::string_view number = SkipToNumber(text);
    int value = 0;
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), value);
    if (error == std::errc::invalid_argument) {
        return std::nullopt;
    }
    if (error == std::errc::result_out_of_range) {
        value =
            number[0] == '-' ? std::numeric_limits<int>::min() : std::numeric_limits<int>::max();
    }
    text.remove_prefix(static_cast<size_t>(end - text.data()));
    return value;
}

double ParseDouble(std::string_view text, double valueIfNone) {
    return TakeDouble(text).value_or(valueIfNone);
}

float ParseFloat(std::string_view text, float valueIfNone) {
    return static_cast<float>(ParseDouble(text, valueIfNone));
}

int ParseInt(std::string_view text, int valueIfNone) {
    return TakeInt(text).value_or(valueIfNone);
}

std::string FormatFixed(double value, int decimals) {
    char text[512];
    const auto [end, error] =
        std::to_chars(text, text + sizeof(text), value, std::chars_format::fixed, decimals);
    return error == std::errc() ? std::string(text, end) : std::string();
}

std::string FormatShortest(float value) {
    char text[64];
    const auto [end, error] = std::to_chars(text, text + sizeof(text), value);
    return error == std::errc() ? std::string(text, end) : std::string();
}
