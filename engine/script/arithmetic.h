#pragma once

// What the operations of the script language give, defined for every input.

#include <cmath>
#include <cstdint>
#include <limits>

#include "engine/script/instructions.h"
#include "platform/basics/convert.h"

constexpr int32_t divisionByZeroResult = 999999; // in an int

// What an int keeps of a number: -2147483648 when it is out of range.
inline int32_t ToScriptInt(double value) {
    const int32_t result = TruncateToInt(value);
    return result == std::numeric_limits<int32_t>::min() && !std::isfinite(value)
               ? divisionByZeroResult
               : result;
}

// What is left in 32 bits of a whole number that may be too long for them.
inline int32_t WrapToInt(double value) {
    constexpr double range = 4294967296.0;
    return static_cast<int32_t>(
        static_cast<uint32_t>(static_cast<int64_t>(std::fmod(value, range))));
}

constexpr double Calculate(Arithmetic operation, double left, double right) {
    switch (operation) {
        case Arithmetic::Add:
            return left + right;
        case Arithmetic::Subtract:
            return left - right;
        case Arithmetic::Multiply:
            return left * right;
        case Arithmetic::Divide:
            break;
    }
    return left / right;
}

// What an int keeps of the result, but not for Divide.
inline int32_t CalculateInt(Arithmetic operation, int32_t left, int32_t right) {
    int32_t result = 0;
    const bool overflow =
        operation == Arithmetic::Add        ? __builtin_add_overflow(left, right, &result)
        : operation == Arithmetic::Subtract ? __builtin_sub_overflow(left, right, &result)
                                            : __builtin_mul_overflow(left, right, &result);
    return overflow ? std::numeric_limits<int32_t>::min() : result;
}

// Wrapping arithmetic, as in the index of an array.
constexpr int32_t CalculateWrapped(IntArithmetic operation, int32_t left, int32_t right) {
    const auto l = static_cast<uint32_t>(left), r = static_cast<uint32_t>(right);
    switch (operation) {
        case IntArithmetic::Add:
            return static_cast<int32_t>(l + r);
        case IntArithmetic::Subtract:
            return static_cast<int32_t>(l - r);
        case IntArithmetic::Multiply:
            return static_cast<int32_t>(l * r);
        case IntArithmetic::Divide:
            return right == 0    ? divisionByZeroResult
                   : right == -1 ? static_cast<int32_t>(0u - l)
                                 : left / right;
        case IntArithmetic::Remainder:
            return right == 0 || right == -1 ? 0 : left % right;
        case IntArithmetic::ShiftLeft:
            return static_cast<int32_t>(l << (r & 31));
        case IntArithmetic::ShiftRight:
            break;
    }
    return left >> (r & 31);
}

// == and != compare what is left of the values without their fractions.
inline bool Compare(Comparison comparison, double left, double right) {
    switch (comparison) {
        case Comparison::Equal:
            return ToScriptInt(left) == ToScriptInt(right);
        case Comparison::NotEqual:
            return ToScriptInt(left) != ToScriptInt(right);
        case Comparison::Less:
            return left < right;
        case Comparison::LessEqual:
            return left <= right;
        case Comparison::Greater:
            return left > right;
        case Comparison::GreaterEqual:
            break;
    }
    return left >= right;
}

constexpr bool CompareInts(Comparison comparison, int32_t left, int32_t right) {
    switch (comparison) {
        case Comparison::Equal:
            return left == right;
        case Comparison::NotEqual:
            return left != right;
        case Comparison::Less:
            return left < right;
        case Comparison::LessEqual:
            return left <= right;
        case Comparison::Greater:
            return left > right;
        case Comparison::GreaterEqual:
            break;
    }
    return left >= right;
}

// Angles in radians.
double CalculateMath(MathFunction function, double value);

// The quick sine and cosine of scripts.
float ApproxSin(float x);
float ApproxCos(float x);
float QuickSin(float x);
float QuickCos(float x);
