#pragma once

// A round, soft brush on a texture or on its heights.

#include "engine/modeller/painting/paint_surface.h"

enum class PaintEffect {
    Colour,
    Tint,     // brighter in the colour with a strength above 0.5, darker with one below
    SoftTint, // the same, little by little
    Colorize, // keeps light and shade
    Alpha     // more opaque with a strength above 0.5, else more transparent
};

struct PaintBrush {
    Vec3 paintColour;        // 0 to 1
    float paintStrength = 1; // 0 to 1
    int brushRadius = 16;    // texels
    PaintEffect effect = PaintEffect::Colour;
};

// Changes the open texels of the mask, less the farther they are from the middle.
void PaintColourDab(ImageBuffer& picture, const PaintMask& mask, Texel middle,
                    const PaintBrush& brush);
// All open texels alike.
void PaintMaskedTexels(ImageBuffer& picture, const PaintMask& mask, const PaintBrush& brush);

// Raises the heights with a strength above 0.5, else lowers them; the more, the redder the colour.
void PaintBumpDab(ImageBuffer& heights, const PaintMask& mask, Texel middle,
                  const PaintBrush& brush);

// Each height becomes the mean of those around it, within three pixels. Edges stay as high as they
// are.
void SmoothHeightMap(ImageBuffer& heights);
