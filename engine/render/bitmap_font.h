#pragma once

// Fonts whose glyphs lie in textures, and are drawn as quads of the 2D batch. Each byte of a text
// is a character.

#include <array>
#include <cstdint>
#include <string_view>

#include "engine/image/image_buffer.h"

struct RenderDevice;

constexpr int fontPageSize = 2048; // pixels a side

// Pixels. It is as high as all others.
struct FontGlyph {
    int sourceX = 0; // in the picture that the font was built from
    int width = 0;
    int pageX = 0, pageY = 0;
    int textureSlot = 0;
};

struct BitmapFont {
    RenderDevice* device = nullptr; // has the pages; null: the font isn't built, and draws nothing
    int glyphHeight = 0;
    int firstTextureSlot = 0; // of page 0; the others follow
    int lastPage = 0;
    float letterSpacing = 1; // behind each glyph
    float blankWidth = 4;
    float alpha = 1;
    std::array<FontGlyph, 256> glyphs;
    std::array<uint8_t, 256> characterMap =
        {}; // glyph of each byte; the first one for unknown ones
};

// The glyphs stand side by side in an RGBA picture, between transparent columns, in the order of
// the characters; without any, 33 to 255. Spacing and alpha stay. False: the picture is empty or
// too large for pages, or there are more than 255 characters; the font stays as it was.
[[nodiscard]] bool BuildFontFromImage(BitmapFont& font, RenderDevice& device,
                                      const ImageBuffer& picture, std::string_view characterSet,
                                      int firstTextureSlot);

// From the upper left corner of the first glyph on. The caller chooses the blending.
void DrawFontText(const BitmapFont& font, float x, float y, std::string_view text, float scale,
                  float r, float g, float b);
// How far that advances.
float MeasureFontTextScaled(const BitmapFont& font, std::string_view text, float scale);
