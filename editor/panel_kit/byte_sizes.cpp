#include "editor/panel_kit/byte_sizes.h"

#include "platform/basics/text_numbers.h"

namespace {

// Makes the size one of the unit that it returns.
std::string TakeUnit(double& size) {
    constexpr double step = 1024;
    for (const char* unit : {"o", "Ko", "Mo"}) {
        if (size < step) {
            return unit;
        }
        size /= step;
    }
    return "Go";
}

} // namespace

std::string FormatByteSizeShort(double bytes) {
    constexpr size_t leastDigits = 3;
    const std::string unit = TakeUnit(bytes);
    const std::string number = FormatFixed(bytes, unit == "o" ? 1 : 0);
    return std::string(number.size() < leastDigits ? leastDigits - number.size() : 0, ' ') +
           number + unit;
}
