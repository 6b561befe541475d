#include "engine/modeller/painting/spray_colours.h"

#include <algorithm>

namespace {

Vec3 Mixed(const Vec3& a, const Vec3& b, float partOfB) {
    return a * (1 - partOfB) + b * partOfB;
}

} // namespace

Vec3 FieldColour(Vec2 place) {
    // Three triangles that meet in the middle of the lower side.
    const float x = std::clamp(place.x, 0.0f, 1.0f), y = std::clamp(place.y, 0.0f, 1.0f);
    const float left = y / 2, right = 1 - y / 2; // borders of the middle one
    const Vec3 redToGreen = {1 - y, y, 0}, blueToGreen = {0, y, 1 - y};
    if (x < left) {
        return Mixed({1, y, 0}, redToGreen, x / left);
    }
    if (x > right) {
        return Mixed(blueToGreen, {0, y, 1}, (x - right) / (1 - right));
    }
    return right > left ? Mixed(redToGreen, blueToGreen, (x - left) / (right - left)) : redToGreen;
}

Vec3 WithBrightness(const Vec3& colour, float brightness) {
    return brightness < 0.5f ? colour * (2 * brightness)
                             : Mixed(colour, {1, 1, 1}, 2 * (brightness - 0.5f));
}

void ChooseFieldColour(SpraySettings& spray, Vec2 place) {
    spray.pickerCursor = {std::clamp(place.x, 0.0f, 1.0f), std::clamp(place.y, 0.0f, 1.0f)};
    spray.brightnessPos = 0.5f;
    spray.sprayColor = FieldColour(spray.pickerCursor);
}

void ChooseBrightness(SpraySettings& spray, float brightness) {
    spray.brightnessPos = std::clamp(brightness, 0.0f, 1.0f);
    spray.sprayColor = WithBrightness(FieldColour(spray.pickerCursor), spray.brightnessPos);
}

void SetPaintColorFromRGB(SpraySettings& spray, const Vec3& colour) {
    constexpr float darkest = 0.5f, lightest = 1.4142135f; // lengths of colours that the field has
    constexpr float toWhite = 0.6830127f;                  // 0.5 / (sqrt(3) - 1)
    spray.sprayColor = spray.pickedColor = colour;
    const float length = Vec3Length(colour);
    Vec3 hue = colour;
    spray.brightnessPos = 0.5f;
    if (length <= darkest || length >= lightest) {
        spray.brightnessPos = length < 1 ? length / 2 : 0.5f + (length - 1) * toWhite;
        if (!(length > TINY_EPSILON)) {
            return; // black has no place in the field
        }
        hue = colour * (1 / length);
    }
    spray.pickerCursor = {(1 - hue.x + hue.z) / 2, hue.y};
}
