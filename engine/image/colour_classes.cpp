#include "engine/image/colour_classes.h"

#include <algorithm>
#include <cstdlib>

namespace {

// Which channels are so many times as strong as the others; none: `valueIfNone`.
int StrongestChannels(int red, int green, int blue, float factor, int valueIfNone) {
    const auto exceeds = [factor](int a, int b) {
        return static_cast<float>(a) > factor * static_cast<float>(b);
    };
    struct Rule {
        ColourClass colour;
        bool holds;
    };
    for (const Rule& rule :
         {Rule{ColourClass::Red, exceeds(red, green) && exceeds(red, blue)},
          Rule{ColourClass::Green, exceeds(green, red) && exceeds(green, blue)},
          Rule{ColourClass::Blue, exceeds(blue, red) && exceeds(blue, green)},
          Rule{ColourClass::Yellow, exceeds(red, blue) && exceeds(green, blue)},
          Rule{ColourClass::Magenta, exceeds(red, green) && exceeds(blue, green)},
          Rule{ColourClass::Cyan, exceeds(green, red) && exceeds(blue, red)}}) {
        if (rule.holds) {
            return static_cast<int>(rule.colour);
        }
    }
    return valueIfNone;
}

int BrightnessOf(int red, int green, int blue) {
    return (3 * red + 6 * green + blue) / 10;
}

} // namespace

ColourClass ClassifyColour(int red, int green, int blue) {
    constexpr int darkest = 16, brightest = 210, faintest = 9;
    constexpr float dominance = 2.5f;
    const int brightness = BrightnessOf(red, green, blue);
    if (brightness < darkest) {
        return ColourClass::Dark;
    }
    if (brightness > brightest) {
        return ColourClass::Grey;
    }
    const auto relative = [=](int channel) { return channel * 255 / brightness; };
    if (std::max({relative(red), relative(green), relative(blue)}) <= faintest) {
        return ColourClass::Dark;
    }
    return static_cast<ColourClass>(
        StrongestChannels(relative(red), relative(green), relative(blue), dominance, 0));
}
