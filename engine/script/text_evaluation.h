#pragma once

// The value of an expression that a script holds as a text, like "2*(3+4)". Blanks are not allowed;
// a text with anything else in it than the expression gives 0. * and / group to the right, as in
// scripts.

#include <cstdint>
#include <string_view>

// In whole numbers; a division by zero gives 99999999.
int32_t EvaluateIntText(std::string_view text);

// Also with cos, sin, tan, atn and abs. Angles are radians times the factor: degreesToRadians takes
// degrees. A division by zero gives 100000000.
float EvaluateFloatText(std::string_view text, float angleFactor = 1);

// Comparisons with && and ||, which have the same rank and group to the right. == and != leave out
// fractions. A number without a comparison is true.
bool EvaluateConditionText(std::string_view text);

// The same with &, | and =.
bool EvaluateConditionTextBasic(std::string_view text);
