#include "engine/render/bitmap_font.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "engine/image/truetype.h"
#include "engine/render/render_device.h"

namespace {

bool IsInked(const ImageBuffer& picture, int x) {
    for (int y = 0; y < picture.height; y++) {
        if (picture.pixels[4 * (static_cast<size_t>(y) * picture.width + x) + 3] != 0) {
            return true;
        }
    }
    return false;
}

// Of columns with ink.
std::vector<FontGlyph> FindRuns(const ImageBuffer& picture) {
    std::vector<FontGlyph> runs;
    for (int x = 0; x < picture.width; x++) {
        if (!IsInked(picture, x)) {
            continue;
        }
        if (runs.empty() || runs.back().sourceX + runs.back().width < x) {
            runs.push_back({.sourceX = x});
        }
        runs.back().width++;
    }
    return runs;
}

// Pictures that were drawn elsewhere have gaps in the double quote, and maybe in the glyph at place
// 168; or they lack the one at place 128. Characters that find no run are empty.
std::vector<FontGlyph> FindGlyphs(const ImageBuffer& picture, std::string_view characters) {
    const std::vector<FontGlyph> runs = FindRuns(picture);
    const auto surplus = std::ssize(runs) - std::ssize(characters);
    std::vector<FontGlyph> glyphs(characters.size());
    size_t next = 0;
    for (size_t i = 0; i < glyphs.size() && next < runs.size(); i++) {
        if (surplus < 0 && i == 128) {
            continue;
        }
        glyphs[i] = runs[next++];
        const bool hasGap = (characters[i] == '"' && surplus >= 1) || (i == 168 && surplus == 2);
        if (hasGap && next < runs.size()) {
            glyphs[i].width = runs[next].sourceX + runs[next].width - glyphs[i].sourceX;
            next++;
        }
    }
    return glyphs;
}

// In strips, with transparent pixels between all of them. Returns the number of pages.
int PlaceGlyphs(std::vector<FontGlyph>& glyphs, int height, int firstTextureSlot) {
    int x = 0, y = 0, page = 0;
    for (FontGlyph& glyph : glyphs) {
        if (x + glyph.width >= fontPageSize) {
            x = 0;
            y += height + 1;
        }
        if (y + height >= fontPageSize) {
            y = 0;
            page++;
        }
        glyph.pageX = x;
        glyph.pageY = y;
        glyph.textureSlot = firstTextureSlot + page;
        x += glyph.width + 2;
    }
    return page + 1;
}

// With twice their alpha, so that thin strokes stay when they are drawn small.
void CopyGlyph(std::vector<uint8_t>& page, const ImageBuffer& picture, const FontGlyph& glyph) {
    for (size_t y = 0; y < static_cast<size_t>(picture.height) && glyph.width > 0; y++) {
        uint8_t* const row = &page[4 * ((glyph.pageY + y) * fontPageSize + glyph.pageX)];
        std::copy_n(&picture.pixels[4 * (y * picture.width + glyph.sourceX)], 4 * glyph.width, row);
        for (int x = 0; x < glyph.width; x++) {
            row[4 * x + 3] = static_cast<uint8_t>(std::min(2 * row[4 * x + 3], 255));
        }
    }
}

const FontGlyph& GlyphOf(const BitmapFont& font, char character) {
    return font.glyphs[font.characterMap[static_cast<uint8_t>(character)]];
}

float Advance(const BitmapFont& font, char character) {
    return character == ' '
               ? font.blankWidth
               : static_cast<float>(GlyphOf(font, character).width) + font.letterSpacing;
}

float FixedAdvance(const BitmapFont& font, char character) {
    return character == ' ' ? font.blankWidth : static_cast<float>(font.digitWidth + 1);
}

// Pixels of the screen, and coordinates in the page.
struct GlyphQuad {
    float x, y, width, height;
    float u0, v0, u1, v1;
};

// Makes its page the current texture. The font is built.
GlyphQuad SelectGlyph(const BitmapFont& font, float x, float y, char character, float scale) {
    RenderDevice& device = *font.device;
    const FontGlyph& glyph = GlyphOf(font, character);
    const auto u = [](int column) { return static_cast<float>(column) / fontPageSize; };
    const auto v = [&](int row) {
        return static_cast<float>(row) / static_cast<float>(font.pageHeight);
    };
    SetCurrentTexture(device, glyph.textureSlot);
    return {.x = x + (device.screenWidth % 2 != 0 ? 0.5f : 0),
            .y = y + (device.screenHeight % 2 != 0 ? 0.5f : 0),
            .width = static_cast<float>(glyph.width) * scale,
            .height = static_cast<float>(font.glyphHeight) * scale,
            .u0 = u(glyph.pageX),
            .v0 = v(glyph.pageY),
            .u1 = u(glyph.pageX + glyph.width),
            .v1 = v(glyph.pageY + font.glyphHeight)};
}

} // namespace

bool BuildFontFromImage(BitmapFont& font, RenderDevice& device, const ImageBuffer& picture,
                        std::string_view characterSet, int firstTextureSlot) {
    std::string characters(characterSet);
    for (int code = firstFontCharacter; code <= 255 && characterSet.empty(); code++) {
        characters += static_cast<char>(code);
    }
    if (picture.pixels.empty() || picture.grey || picture.height >= fontPageSize ||
        characters.size() > 255) {
        return false;
    }
    std::vector<FontGlyph> glyphs = FindGlyphs(picture, characters);
    if (std::ranges::max(glyphs, {}, &FontGlyph::width).width >= fontPageSize) {
        return false;
    }

    const int pageCount = PlaceGlyphs(glyphs, picture.height, firstTextureSlot);
    // A whole page has 16 MB, of which the editor's fonts would fill a fifth and a fiftieth.
    const unsigned rows = std::ranges::max(glyphs, {}, &FontGlyph::pageY).pageY + picture.height;
    const auto pageHeight = static_cast<int>(std::bit_ceil(rows + 1));
    SetRenderState(device, renderNewTextures, withoutMipmaps);
    for (int slot = firstTextureSlot; slot < firstTextureSlot + pageCount; slot++) {
        std::vector<uint8_t> page(size_t{4} * fontPageSize * pageHeight);
        for (const FontGlyph& glyph : glyphs) {
            if (glyph.textureSlot == slot) {
                CopyGlyph(page, picture, glyph);
            }
        }
        CreateTexture(device, slot, fontPageSize, pageHeight, page, fontPageSize, pageHeight, 0);
    }
    SetRenderState(device, renderNewTextures, withMipmaps);

    font.device = &device;
    font.glyphHeight = picture.height;
    font.firstTextureSlot = firstTextureSlot;
    font.lastPage = pageCount - 1;
    font.pageHeight = pageHeight;
    std::ranges::copy(glyphs, font.glyphs.begin());
    font.characterMap = {};
    for (size_t i = 0; i < characters.size(); i++) {
        font.characterMap[static_cast<uint8_t>(characters[i])] = static_cast<uint8_t>(i);
    }
    font.digitWidth = 0;
    for (char digit = '0'; digit <= '9'; digit++) {
        font.digitWidth = std::max(font.digitWidth, GlyphOf(font, digit).width);
    }
    return true;
}

void FreeFontTextures(BitmapFont& font) {
    for (int page = 0; page <= font.lastPage && font.device != nullptr; page++) {
        FreeTexture(*font.device, font.firstTextureSlot + page);
    }
    font.device = nullptr;
}

float DrawFontGlyph(const BitmapFont& font, float x, float y, char character, float scale, float r,
                    float g, float b) {
    if (font.device == nullptr) {
        return 0;
    }
    const GlyphQuad quad = SelectGlyph(font, x, y, character, scale);
    DrawQuad2DAlpha(*font.device, quad.x, quad.y, quad.width, quad.height, quad.u0, quad.v0,
                    quad.u1, quad.v1, r, g, b, font.alpha);
    return quad.width;
}

float DrawFontGlyphItalic(const BitmapFont& font, float x, float y, char character, float scale,
                          float r, float g, float b) {
    constexpr float footToLeft = 2, slant = 5;
    if (font.device == nullptr) {
        return 0;
    }
    const GlyphQuad quad = SelectGlyph(font, x - footToLeft * scale, y, character, scale);
    DrawQuad2DSlanted(*font.device, quad.x, quad.y, slant * scale, quad.width, quad.height, quad.u0,
                      quad.v0, quad.u1, quad.v1, r, g, b, font.alpha);
    return quad.width;
}

void DrawFontText(const BitmapFont& font, float x, float y, std::string_view text, float scale,
                  float r, float g, float b) {
    for (const char character : text) {
        if (character != ' ') {
            DrawFontGlyph(font, x, y, character, scale, r, g, b);
        }
        x += Advance(font, character) * scale;
    }
}

float MeasureFontTextScaled(const BitmapFont& font, std::string_view text, float scale) {
    float width = 0;
    for (const char character : text) {
        width += Advance(font, character) * scale;
    }
    return width;
}

void DrawFontTextCentered(const BitmapFont& font, float x, float y, std::string_view text,
                          float scale, float r, float g, float b) {
    DrawFontText(font, std::trunc(x - MeasureFontTextScaled(font, text, scale) / 2), y, text, scale,
                 r, g, b);
}

void DrawFontTextVertical(const BitmapFont& font, float x, float y, std::string_view text,
                          float scale, float r, float g, float b) {
    constexpr float quarterTurn = 90, widerBlank = 2;
    if (font.device == nullptr) {
        return;
    }
    SetRenderState(*font.device, renderBlend, blendAlpha);
    SetRenderState(*font.device, renderDepth, depthOff);
    for (const char character : text) {
        if (character != ' ') {
            const GlyphQuad quad = SelectGlyph(font, x, y, character, scale);
            DrawQuad2DRotated(*font.device, quad.x + static_cast<float>(font.glyphHeight) / 2,
                              quad.y - quad.width / 2, quad.width / 2, quad.height / 2, quarterTurn,
                              quad.u0, quad.v0, quad.u1, quad.v1, r, g, b, 1);
        }
        y -= (Advance(font, character) + (character == ' ' ? widerBlank : 0)) * scale;
    }
}

void DrawFontTextFixedPitch(const BitmapFont& font, float x, float y, std::string_view text,
                            float scale, float r, float g, float b) {
    for (const char character : text) {
        if (character != ' ') {
            const auto room = static_cast<float>(font.digitWidth - GlyphOf(font, character).width);
            DrawFontGlyph(font, x + room * scale, y, character, scale, r, g, b);
        }
        x += FixedAdvance(font, character) * scale;
    }
}

float MeasureFontTextFixedPitch(const BitmapFont& font, std::string_view text) {
    float width = 0;
    for (const char character : text) {
        width += FixedAdvance(font, character);
    }
    return width;
}
