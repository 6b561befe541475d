#pragma once

// Float to integer conversions that are defined for every input.

#include <cstdint>
#include <limits>

// Truncates toward zero. NaN and what lies out of range give -2147483648.
inline int32_t TruncateToInt(double value) {
    if (value > -2147483649.0 && value < 2147483648.0) {
        return static_cast<int32_t>(value);
    }
    return std::numeric_limits<int32_t>::min();
}

// Truncates toward zero into the range low to high; NaN gives low.
inline int32_t TruncateToRange(double value, int32_t low, int32_t high) {
    if (!(value > low)) {
        return low;
    }
    return value >= high ? high : static_cast<int32_t>(value);
}
