#include "engine/image/truetype.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <algorithm>
#include <memory>
#include <vector>

#include "platform/basics/utf8.h"

namespace {

constexpr uint8_t letterMark = 255, outlineMark = 128;
constexpr int inkThreshold = 120; // more is ink
constexpr int largestSide = 2048; // of a glyph in fine pixels; damaged fonts ask for more

// A grey picture in fine pixels.
struct Mask {
    int width = 0, height = 0;
    std::vector<uint8_t> pixels = std::vector<uint8_t>(static_cast<size_t>(width) * height);

    // 0 outside.
    uint8_t At(int x, int y) const {
        return x >= 0 && x < width && y >= 0 && y < height ? pixels[y * width + x] : uint8_t{0};
    }
};

struct Glyph {
    Mask coverage;
    int top = 0; // above the baseline
};

// Of a byte of the code page. One that can't be drawn is empty.
Glyph RenderGlyph(FT_Face face, int code) {
    const FT_GlyphSlotRec& slot = *face->glyph;
    const char32_t character = CharacterOfWindows1252(static_cast<char>(code));
    if (FT_Load_Char(face, character, FT_LOAD_NO_BITMAP) != 0 ||
        std::max({slot.metrics.width, slot.metrics.height, std::abs(slot.metrics.horiBearingY)}) >
            largestSide * 64 ||
        FT_Render_Glyph(face->glyph, FT_RENDER_MODE_NORMAL) != 0) {
        return {};
    }
    const FT_Bitmap& bitmap = slot.bitmap;
    Glyph glyph = {{static_cast<int>(bitmap.width), static_cast<int>(bitmap.rows)},
                   slot.bitmap_top};
    Mask& coverage = glyph.coverage;
    for (int y = 0; y < coverage.height; y++) {
        std::copy_n(bitmap.buffer + y * bitmap.pitch, coverage.width,
                    coverage.pixels.begin() + y * coverage.width);
    }
    return glyph;
}

void SmearToTheRight(Mask& mask) {
    for (int y = 0; y < mask.height; y++) {
        uint8_t* const row = &mask.pixels[y * mask.width];
        for (int x = mask.width - 1; x > 0; x--) {
            row[x] = static_cast<uint8_t>(std::min(row[x] + row[x - 1], 255));
        }
    }
}

// Numbers the parts of a letter that hang together, from 1 on. 0: no stroke. The thin strokes of
// small letters often hang together by the corners of their pixels alone. Between two rows of
// pixels they are too faint to be ink before they are bold.
std::vector<int> NumberParts(const Mask& mask) {
    const int strongest = mask.pixels.empty() ? 0 : *std::ranges::max_element(mask.pixels);
    const int threshold = strongest / 4; // more is a stroke, less the blur between two dots
    std::vector<int> parts(mask.pixels.size());
    std::vector<int> open;
    int count = 0;
    for (int start = 0; start < std::ssize(parts); start++) {
        if (mask.pixels[start] <= threshold || parts[start] != 0) {
            continue;
        }
        parts[start] = ++count;
        open = {start};
        while (!open.empty()) {
            const int x = open.back() % mask.width, y = open.back() / mask.width;
            open.pop_back();
            for (int besideY = y - 1; besideY <= y + 1; besideY++) {
                for (int besideX = x - 1; besideX <= x + 1; besideX++) {
                    const int place = besideY * mask.width + besideX;
                    if (mask.At(besideX, besideY) > threshold && parts[place] == 0) {
                        parts[place] = count;
                        open.push_back(place);
                    }
                }
            }
        }
    }
    return parts;
}

// Strokes grow to the right, but over a third of the way to another part of the letter at most: the
// dots of an umlaut stay two.
void MakeBold(Mask& mask, int pixels) {
    const std::vector<int> parts = pixels > 0 ? NumberParts(mask) : std::vector<int>();
    for (int i = 0; i < pixels; i++) {
        SmearToTheRight(mask);
    }
    for (int place = 0, last = 0; place < std::ssize(parts); place++) {
        if (parts[place] == 0) {
            continue;
        }
        if (last / mask.width == place / mask.width && parts[last] != 0 &&
            parts[last] != parts[place]) {
            std::fill(mask.pixels.begin() + last + (place - last) / 3 + 1,
                      mask.pixels.begin() + place, uint8_t{0});
        }
        last = place;
    }
}

Mask GrowOutline(const Mask& mask) {
    Mask grown = {mask.width, mask.height};
    for (int y = 1; y < mask.height - 1; y++) {
        for (int x = 1; x < mask.width - 1; x++) {
            const bool isBeside = (mask.At(x - 1, y) | mask.At(x + 1, y) | mask.At(x, y - 1) |
                                   mask.At(x, y + 1)) != 0;
            grown.pixels[y * mask.width + x] = mask.At(x, y) == letterMark ? letterMark
                                               : isBeside                  ? outlineMark
                                                                           : uint8_t{0};
        }
    }
    return grown;
}

int RoundUpToEven(int number) {
    return number + number % 2;
}

// The glyph with its outline, and room for its shadow.
Mask MarkGlyph(const Glyph& glyph, int ascent, int height, const TrueTypeOptions& options) {
    const int boldPixels = 2 * options.size * options.bold / 100;
    const int margin = RoundUpToEven(options.outline + 1);
    Mask mask = {RoundUpToEven(glyph.coverage.width + boldPixels + 2 * margin + options.shadowX),
                 height};
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < mask.width; x++) {
            mask.pixels[y * mask.width + x] = glyph.coverage.At(x - margin, y - ascent + glyph.top);
        }
    }
    MakeBold(mask, boldPixels);
    for (uint8_t& pixel : mask.pixels) {
        pixel = pixel > inkThreshold ? letterMark : uint8_t{0};
    }
    for (int i = 0; i < options.outline; i++) {
        mask = GrowOutline(mask);
    }
    return mask;
}

std::array<uint8_t, 4> FineColour(const Mask& mask, int x, int y, const TrueTypeOptions& options) {
    if (const uint8_t mark = mask.At(x, y); mark != 0) {
        const auto& colour = mark == letterMark ? options.fillColour : options.outlineColour;
        return {colour[0], colour[1], colour[2], 255};
    }
    const bool isInShadow = mask.At(x - options.shadowX, y - options.shadowY) != 0;
    return {0, 0, 0, isInShadow ? options.shadowAlpha : uint8_t{0}};
}

// At half its size, from this column of the picture on.
void PaintGlyph(ImageBuffer& picture, int left, const Mask& mask, const TrueTypeOptions& options) {
    int first = picture.width, last = left; // columns with ink
    for (int y = 0; y < picture.height; y++) {
        for (int x = 0; x < mask.width / 2; x++) {
            std::array<int, 4> sum = {};
            for (int i = 0; i < 4; i++) {
                const auto colour = FineColour(mask, 2 * x + i % 2, 2 * y + i / 2, options);
                std::ranges::transform(sum, colour, sum.begin(), std::plus());
            }
            uint8_t* const pixel = &picture.pixels[4 * (y * picture.width + left + x)];
            std::ranges::transform(sum, pixel, [](int part) { return uint8_t(part / 4); });
            if (pixel[3] != 0) {
                first = std::min(first, left + x);
                last = std::max(last, left + x);
            }
        }
    }
    // A line too faint to see ties the parts of a character together.
    for (int x = std::min(first, last); x <= last; x++) {
        picture.pixels[4 * x + 3] = std::max(picture.pixels[4 * x + 3], uint8_t{1});
    }
}

std::optional<ImageBuffer> RasterizeFace(FT_Face face, const TrueTypeOptions& options) {
    const FT_Pos top = (FT_MulFix(face->bbox.yMax, face->size->metrics.y_scale) + 63) / 64;
    const auto ascent = static_cast<int>(std::clamp<FT_Pos>(top, 0, largestSide));
    std::vector<Glyph> glyphs;
    int descent = 0;
    for (int character = firstFontCharacter; character <= 255; character++) {
        glyphs.push_back(RenderGlyph(face, character));
        descent = std::max(descent, glyphs.back().coverage.height - glyphs.back().top);
    }
    const int height = RoundUpToEven(ascent + descent + 1 + options.shadowY);

    std::vector<Mask> masks;
    int width = 0;
    for (const Glyph& glyph : glyphs) {
        masks.push_back(MarkGlyph(glyph, ascent, height, options));
        width += masks.back().width / 2 + 1;
    }
    ImageBuffer picture;
    if (!CreateImage(picture, width, height / 2)) {
        return std::nullopt;
    }
    picture.hasAlpha = true;
    for (int left = 0; const Mask& mask : masks) {
        PaintGlyph(picture, left, mask, options);
        left += mask.width / 2 + 1;
    }
    return picture;
}

} // namespace

std::optional<ImageBuffer> RasterizeTrueTypeFont(std::span<const uint8_t> fontFile,
                                                 const TrueTypeOptions& options) {
    const auto [least, most] = std::minmax(
        {options.size, options.bold, options.outline, options.shadowX, options.shadowY});
    FT_Library library = nullptr;
    if (least < 0 || most > 256 || options.size < 1 || options.bold > 100 ||
        FT_Init_FreeType(&library) != 0) {
        return std::nullopt;
    }
    // Takes its faces along.
    const std::unique_ptr<FT_LibraryRec_, FT_Error (*)(FT_Library)> owner(library,
                                                                          FT_Done_FreeType);
    FT_Face face = nullptr;
    if (FT_New_Memory_Face(library, fontFile.data(), std::ssize(fontFile), 0, &face) != 0 ||
        !FT_IS_SCALABLE(face) || FT_Set_Pixel_Sizes(face, 0, 2 * options.size) != 0) {
        return std::nullopt;
    }
    return RasterizeFace(face, options);
}
