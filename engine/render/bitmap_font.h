#pragma once

// Fonts whose glyphs lie in textures, and are drawn as quads of the 2D batch. Each byte of a text
// is a character.

#include <array>
#include <cstdint>
#include <string_view>

#include "engine/image/image_buffer.h"

struct RenderDevice;

constexpr int fontPageSize = 2048; // pixels across, and at most down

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
    int pageHeight = fontPageSize; // less if one page has room to spare
    float letterSpacing = 1;       // behind each glyph
    float blankWidth = 4;
    float alpha = 1;
    int digitWidth = 0; // of the widest one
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

// The font keeps its measures, and draws nothing until it is built again.
void FreeFontTextures(BitmapFont& font);

// Both give the glyph's width. The second leans to the right.
float DrawFontGlyph(const BitmapFont& font, float x, float y, char character, float scale, float r,
                    float g, float b);
float DrawFontGlyphItalic(const BitmapFont& font, float x, float y, char character, float scale,
                          float r, float g, float b);

// From the upper left corner of the first glyph on. The caller chooses the blending.
void DrawFontText(const BitmapFont& font, float x, float y, std::string_view text, float scale,
                  float r, float g, float b);
// How far that advances.
float MeasureFontTextScaled(const BitmapFont& font, std::string_view text, float scale);
// With its middle at x, from a whole pixel on.
void DrawFontTextCentered(const BitmapFont& font, float x, float y, std::string_view text,
                          float scale, float r, float g, float b);
// Upwards from the point, to be read from the right. It turns alpha blending on and depth off.
void DrawFontTextVertical(const BitmapFont& font, float x, float y, std::string_view text,
                          float scale, float r, float g, float b);

// For columns of numbers: each glyph ends at the right of a cell as wide as the widest digit.
void DrawFontTextFixedPitch(const BitmapFont& font, float x, float y, std::string_view text,
                            float scale, float r, float g, float b);
float MeasureFontTextFixedPitch(const BitmapFont& font, std::string_view text);
