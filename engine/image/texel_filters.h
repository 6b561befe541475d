#pragma once

// Filters for the pictures of textures (RGBA pixels) and for heights (grey ones). They work on all
// cores, and only where the mask says so.

#include <array>
#include <cstdint>
#include <functional>
#include <span>

#include "engine/image/image_buffer.h"
#include "platform/basics/random.h"

// A byte for each pixel: 0 keeps it as it is. Empty: all are changed.
using PixelMask = std::span<const uint8_t>;

// ---- Textures

enum class TexelFilter {
    WhiteAlpha, // white becomes transparent, all else opaque
    BlackAlpha,
    IntensityAlpha, // the brighter, the more opaque
    ClearAlpha,     // all opaque
    FadeAlpha,      // three quarters of it
    Lighter,
    LighterSoft,
    Darker,
    DarkerSoft,
    LessSaturation,
    MoreSaturation,
    SaturateRed,
    SaturateGreen,
    SaturateBlue,
    Polynomial,
    Organic,
};
void FilterTexels(ImageBuffer& picture, TexelFilter filter, PixelMask mask);

// Adds these to red, green and blue.
void ShiftColours(ImageBuffer& picture, std::array<int, 3> shift, PixelMask mask);
// Colours move away from their mean, or towards it. False: the mask leaves no pixel.
bool ChangeContrast(ImageBuffer& picture, float factor, PixelMask mask);
// The radius is 2 or 4.
void BlurTexels(ImageBuffer& picture, int radius, PixelMask mask);
// Transparent pixels beside opaque ones get their colour.
void GrowOutline(ImageBuffer& picture, PixelMask mask);
// Softens the edge of what is opaque, and draws it in. The picture repeats.
void ExtendAlpha(ImageBuffer& picture);
// Multiplies the colours. Those that come below the floor, which is in bytes, are raised to it.
void TintColours(ImageBuffer& picture, std::array<float, 3> factor, std::array<float, 3> floor);

// Near-black pixels get the colours around them: the gaps between the parts of a baked texture.
void FillDarkTexels(ImageBuffer& picture);

// Value of x^4 + a x^3 + b x^2 + c x + d, all from 0 to 255.
int ColourCurve(float a, float b, float c, float d, int value);
// (3 red + 6 green + blue) / 10.
int Intensity(const uint8_t* rgba);

// ---- Heights

void ChangeHeights(ImageBuffer& heights, const std::function<int(int)>& change, PixelMask mask);
// Lowers each by less than the amount.
void RoughenHeights(ImageBuffer& heights, int amount, PixelMask mask, RandomGenerator& random);
// The same, but steep places most and flat ones not at all.
void RoughenSlopes(ImageBuffer& heights, PixelMask mask, RandomGenerator& random);
void SmoothHeights(ImageBuffer& heights, bool isLarge);
// Of the texture's intensity, divided, and above the base.
ImageBuffer HeightsOfTexture(const ImageBuffer& picture, int divisor = 1, int base = 0);
// Heights that rise towards what is opaque, and follow its colours.
ImageBuffer GlowHeights(const ImageBuffer& picture);
