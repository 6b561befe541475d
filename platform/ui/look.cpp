#include "platform/ui/look.h"

#include "platform/ui/application.h"
#include "platform/ui/application_state.h"
#include "platform/ui/theme.h"

#include <cmath>

namespace {

int currentSkin = usualSkin;

} // namespace

void SetSkin(int skin) {
    if (skin == currentSkin) {
        return;
    }
    currentSkin = skin;
    if (applicationState != nullptr) {
        ApplyColours(*applicationState->qt);
    }
}

int CurrentSkin() {
    return currentSkin;
}

SkinColours ColoursOfSkin(int skin) {
    switch (skin) {
        case 0:
            return {{250, 100, 20}, {255, 255, 20}, {255, 102, 0}};
        case 1:
            return {{70, 167, 20}, {255, 255, 20}, {102, 204, 0}};
        case 2:
            return {{200, 100, 200}, {255, 200, 255}, {204, 102, 204}};
        default:
            return {{112, 124, 144}, {255, 255, 255}, {255, 255, 255}};
    }
}

RgbColour AccentColour() {
    return ColoursOfSkin(currentSkin).accent;
}

RgbColour MixColours(RgbColour a, RgbColour b, float partOfB) {
    const auto mix = [partOfB](int from, int to) {
        return from + static_cast<int>(std::lround(static_cast<float>(to - from) * partOfB));
    };
    return {mix(a.red, b.red), mix(a.green, b.green), mix(a.blue, b.blue)};
}

RgbColour ReadableOn(RgbColour ground) {
    constexpr int lightGround = 140;
    const int brightness = (3 * ground.red + 6 * ground.green + ground.blue) / 10;
    return brightness > lightGround ? Look::text : Look::field;
}

float DesktopScale() {
    return applicationState != nullptr ? static_cast<float>(CurrentScreen().scale) : 1;
}
