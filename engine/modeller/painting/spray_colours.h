#pragma once

// The colours that the window "Spray Colors" offers: a field of hues and a bar from dark to light.

#include "engine/math/vectors.h"

constexpr int smallestSpray = 1, largestSpray = 64;

// The program's share.
struct SpraySettings {
    Vec3 sprayColor = {1, 0, 0};  // 0 to 1
    Vec3 pickedColor = {1, 1, 1}; // the last one that was taken from a texture
    float sprayOpacity = 1;       // 0 to 1
    int spraySize = 16;           // radius in texels
    bool paintOnBumpMap = false;
    int lastPaintedBumpSlot = -1;

    Vec2 pickerCursor;          // in the field, 0 to 1 each way
    float brightnessPos = 0.5f; // on the bar, 0 to 1
};

// Red stands in the upper left corner, blue in the upper right one, green at the bottom.
Vec3 FieldColour(Vec2 place);
// Black at 0, the colour itself in the middle, white at 1.
Vec3 WithBrightness(const Vec3& colour, float brightness);

void ChooseFieldColour(SpraySettings& spray, Vec2 place);
void ChooseBrightness(SpraySettings& spray, float brightness);
// Takes a colour and places both marks to match.
void SetPaintColorFromRGB(SpraySettings& spray, const Vec3& colour);
