#include "engine/script/arithmetic.h"

#include <cmath>

#include "engine/math/vectors.h"

namespace {

float Refine(float y) {
    return y + 0.225f * (y * std::fabs(y) - y);
}

} // namespace

float QuickSin(float x) {
    return FastSin(x);
}

float QuickCos(float x) {
    return FastSin(x + rightAngleRadians);
}

float ApproxSin(float x) {
    return Refine(QuickSin(x));
}

float ApproxCos(float x) {
    return Refine(QuickCos(x));
}

double CalculateMath(MathFunction function, double value) {
    switch (function) {
        case MathFunction::Sin:
            return ApproxSin(static_cast<float>(value));
        case MathFunction::Sinq:
            return QuickSin(static_cast<float>(value));
        case MathFunction::Sinp:
            return std::sin(value);
        case MathFunction::Cos:
            return ApproxCos(static_cast<float>(value));
        case MathFunction::Cosq:
            return QuickCos(static_cast<float>(value));
        case MathFunction::Cosp:
            return std::cos(value);
        case MathFunction::Tan:
            return std::tan(value);
        case MathFunction::Atan:
            return std::atan(value);
        case MathFunction::Asin:
            return std::asin(value);
        case MathFunction::Acos:
            return std::acos(value);
        case MathFunction::Sqrt:
            return std::sqrt(value);
        case MathFunction::Abs:
            break;
    }
    return std::fabs(value);
}
