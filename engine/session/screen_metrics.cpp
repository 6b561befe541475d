#include "engine/session/screen_metrics.h"

#include <cmath>

ScreenMetrics ComputeScreenMetrics(const ScreenFacts& screen) {
    constexpr float usualDotsPerInch = 96, usualWidth = 1920, millimetresOfInch = 25.4f;
    if (screen.width <= 0 || screen.height <= 0 || !(screen.dotsPerInch > 0)) {
        return {};
    }
    const float zoom = screen.dotsPerInch / 100;
    const auto scaled = [&](int pixels) {
        return std::trunc(static_cast<float>(pixels) * (screen.dotsPerInch / 110) / (zoom * zoom));
    };
    const auto inches = [](float millimetres, int pixels) {
        return millimetres > 0 ? millimetres / millimetresOfInch
                               : static_cast<float>(pixels) / usualDotsPerInch;
    };
    const float width = scaled(screen.width), height = scaled(screen.height);
    const float wide = inches(screen.widthMillimetres, screen.width);
    const float high = inches(screen.heightMillimetres, screen.height);
    return {.displayScale = std::fmax(width, height) / usualWidth,
            .screenInches = std::hypot(wide, high),
            .screenDpiX = width / wide,
            .screenDpiY = height / high};
}
