#include "platform/basics/text_numbers.h"

#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdlib>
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

// std::from_chars also takes words: "nan", "info".
bool StartsWithDigits(std::string_view number) {
    number.remove_prefix(number.starts_with('-') ? 1 : 0);
    number.remove_prefix(number.starts_with('.') ? 1 : 0);
    return !number.empty() && number[0] >= '0' && number[0] <= '9';
}

// Zero or infinity, for digits whose value no double can hold.
double BeyondRange(std::string_view digits) {
    static const locale_t decimalPoint = newlocale(LC_ALL_MASK, "C", nullptr);
    return strtod_l(std::string(digits).c_str(), nullptr, decimalPoint);
}

// Most numbers have room in integers, which takes a third of the time.
constexpr double quickLimit = 1e9;
constexpr int quickDecimals = 9;

// The value times a power of ten, rounded to the nearest whole number; between two to the even one.
uint64_t Scale(double value, uint64_t power) {
    int exponent;
    const double fraction = std::frexp(value, &exponent);
    const int shift = 53 - exponent;
    if (shift > 120) {
        return 0;
    }
    __extension__ using Wide = unsigned __int128;
    const Wide product = static_cast<Wide>(std::ldexp(fraction, 53)) * power;
    const Wide half = Wide{1} << (shift - 1), rest = product & (2 * half - 1);
    const auto whole = static_cast<uint64_t>(product >> shift);
    return rest > half || (rest == half && whole % 2 != 0) ? whole + 1 : whole;
}

std::string FormatQuickly(double value, int decimals) {
    uint64_t power = 1;
    for (int i = 0; i < decimals; i++) {
        power *= 10;
    }
    uint64_t scaled = Scale(std::fabs(value), power);
    char text[32];
    char* start = std::end(text);
    for (int digits = 0; digits <= decimals || scaled != 0; digits++) {
        if (digits == decimals && decimals > 0) {
            *--start = '.';
        }
        *--start = static_cast<char>('0' + scaled % 10);
        scaled /= 10;
    }
    if (std::signbit(value)) {
        *--start = '-';
    }
    return {start, std::end(text)};
}

} // namespace

std::optional<double> TakeDouble(std::string_view& text) {
    const std::string_view number = SkipToNumber(text);
    if (!StartsWithDigits(number)) {
        return std::nullopt;
    }
    double value = 0;
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), value);
    if (error == std::errc::result_out_of_range) {
        value = BeyondRange(number.substr(0, static_cast<size_t>(end - number.data())));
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
    if (std::isnan(value)) {
        return "nan"; // its sign depends on how it was computed
    }
    if (std::fabs(value) < quickLimit && decimals >= 0 && decimals <= quickDecimals) {
        return FormatQuickly(value, decimals);
    }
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
