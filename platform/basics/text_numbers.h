#pragma once

// Numbers in text, always with a decimal point, whatever the user's locale says.

#include <optional>
#include <string>
#include <string_view>

// Reads the number at the start of the text, after blanks, as far as it goes ("12px" is 12).
// Returns the value if there is none.
double ParseDouble(std::string_view text, double valueIfNone = 0);
float ParseFloat(std::string_view text, float valueIfNone = 0);
int ParseInt(std::string_view text, int valueIfNone = 0);

// Takes the next number off the front of the text, after blanks; no value: there is none there.
std::optional<double> TakeDouble(std::string_view& text);
std::optional<int> TakeInt(std::string_view& text);

// The value with this many digits behind the point, as in "%.3f".
std::string FormatFixed(double value, int decimals);

// The shortest text that reads back as the same float.
std::string FormatShortest(float value);
