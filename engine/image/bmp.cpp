#include "engine/image/bmp.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>
#include <vector>

#include "engine/image/byte_fields.h"
#include "engine/image/channel_mask.h"
#include "engine/image/palette.h"

namespace {

constexpr size_t fileHeaderSize = 14;

enum class Compression { None = 0, Runs8 = 1, Runs4 = 2, Masks = 3, MasksWithAlpha = 6 };

struct BmpHeader {
    int64_t width = 0;
    int64_t height = 0;
    bool topDown = false;
    int depth = 0; // bits per pixel
    Compression compression = Compression::None;
    std::array<uint32_t, 4> masks = {}; // R, G, B, A
    size_t paletteOffset = 0;
    size_t paletteEntryBytes = 4;
    size_t paletteEntries = 0;
    size_t pixelOffset = 0;
};

// Checks nothing; see IsKnown.
BmpHeader ReadHeader(std::span<const uint8_t> bytes) {
    BmpHeader header;
    const size_t infoSize = U32At(bytes, 14);
    header.paletteOffset = fileHeaderSize + infoSize;
    size_t coloursUsed = 0;
    if (infoSize == 12) { // the oldest form
        header.width = U16At(bytes, 18);
        header.height = U16At(bytes, 20);
        header.depth = U16At(bytes, 24);
        header.paletteEntryBytes = 3;
    } else {
        const auto height = static_cast<int32_t>(U32At(bytes, 22));
        header.width = static_cast<int32_t>(U32At(bytes, 18));
        header.height = std::abs(int64_t{height});
        header.topDown = height < 0;
        header.depth = U16At(bytes, 28);
        header.compression = static_cast<Compression>(U32At(bytes, 30));
        coloursUsed = U32At(bytes, 46);
    }

    if (header.depth <= 8) {
        const size_t most = size_t{1} << header.depth;
        header.paletteEntries = coloursUsed == 0 ? most : std::min(coloursUsed, most);
    } else if (header.compression == Compression::None) {
        header.masks = header.depth == 16
                           ? std::array<uint32_t, 4>{0x7C00, 0x03E0, 0x001F, 0}
                           : std::array<uint32_t, 4>{0xFF0000, 0xFF00, 0xFF, 0xFF000000};
    } else {
        // The masks follow the first 40 bytes, be it within the header or behind it.
        const bool withAlpha = infoSize >= 56 || header.compression == Compression::MasksWithAlpha;
        for (size_t i = 0; i < (withAlpha ? 4 : 3); i++) {
            header.masks[i] = U32At(bytes, 54 + i * 4);
        }
        if (infoSize == 40) {
            header.paletteOffset += withAlpha ? 16 : 12;
        }
    }
    const size_t headersEnd =
        header.paletteOffset + header.paletteEntries * header.paletteEntryBytes;
    const size_t pixelOffset = U32At(bytes, 10);
    header.pixelOffset = pixelOffset < header.paletteOffset ? headersEnd : pixelOffset;
    return header;
}

bool IsKnown(const BmpHeader& header) {
    switch (header.compression) {
        case Compression::None:
            return header.depth == 1 || header.depth == 4 || header.depth == 8 ||
                   header.depth == 16 || header.depth == 24 || header.depth == 32;
        case Compression::Runs8:
            return header.depth == 8 && !header.topDown;
        case Compression::Runs4:
            return header.depth == 4 && !header.topDown;
        case Compression::Masks:
        case Compression::MasksWithAlpha:
            return header.depth == 16 || header.depth == 32;
    }
    return false;
}

// Expands runs of palette indices, one byte each, stored rows first. Pairs (count, value) repeat;
// (0, n) with n above 2 stands before n single indices, which fill an even number of bytes; (0, 0)
// ends a row, (0, 2) moves on by columns and rows, (0, 1) ends the picture. False: the end is
// missing.
bool UnpackRuns(std::span<const uint8_t> packed, const BmpHeader& header,
                std::vector<uint8_t>& indices) {
    int64_t x = 0, y = 0;
    const auto put = [&](int index) {
        if (x < header.width && y < header.height) { // what goes beyond is dropped
            indices[y * header.width + x] = static_cast<uint8_t>(index);
        }
        x++;
    };
    // With 4 bits, values hold two indices, the first one on top.
    const auto indexOf = [&](int value, size_t i) {
        return header.depth == 8 ? value : i % 2 == 0 ? value >> 4 : value & 15;
    };
    while (packed.size() >= 2) {
        const size_t count = packed[0];
        const int value = packed[1];
        packed = packed.subspan(2);
        if (count > 0) {
            for (size_t i = 0; i < count; i++) {
                put(indexOf(value, i));
            }
        } else if (value == 0) {
            x = 0;
            y++;
        } else if (value == 1) {
            return true;
        } else if (value == 2) {
            x += ByteAt(packed, 0);
            y += ByteAt(packed, 1);
            packed = BytesFrom(packed, 2);
        } else {
            const size_t single = value;
            for (size_t i = 0; i < single; i++) {
                put(indexOf(ByteAt(packed, header.depth == 8 ? i : i / 2), i));
            }
            const size_t stored = header.depth == 8 ? single : (single + 1) / 2;
            packed = BytesFrom(packed, (stored + 1) / 2 * 2);
        }
    }
    return false;
}

struct BmpColours {
    Palette palette;                     // up to 8 bits
    std::array<ChannelMask, 4> channels; // above
};

BmpColours ReadColours(std::span<const uint8_t> bytes, const BmpHeader& header) {
    BmpColours colours;
    for (size_t i = 0; i < header.paletteEntries; i++) {
        const size_t entry = header.paletteOffset + i * header.paletteEntryBytes;
        colours.palette.colours[i] = {ByteAt(bytes, entry + 2), ByteAt(bytes, entry + 1),
                                      ByteAt(bytes, entry), 255};
    }
    std::transform(header.masks.begin(), header.masks.end(), colours.channels.begin(),
                   MakeChannelMask);
    return colours;
}

void ConvertRow(std::span<const uint8_t> row, int depth, const BmpColours& colours,
                std::span<uint8_t> rgba) {
    const size_t width = rgba.size() / 4;
    uint8_t* pixel = rgba.data();
    if (depth <= 8) {
        ColourPixels(colours.palette, row.data(), {.depth = depth}, rgba);
    } else if (depth == 24) {
        for (size_t x = 0; x < width; x++, pixel += 4) {
            const uint8_t* colour = &row[x * 3];
            pixel[0] = colour[2];
            pixel[1] = colour[1];
            pixel[2] = colour[0];
            pixel[3] = 255;
        }
    } else {
        for (size_t x = 0; x < width; x++, pixel += 4) {
            const uint32_t value = depth == 16 ? U16At(row, x * 2) : U32At(row, x * 4);
            for (size_t channel = 0; channel < 4; channel++) {
                pixel[channel] = MaskedByte(value, colours.channels[channel]);
            }
        }
    }
}

} // namespace

bool DecodeBmp(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    if (ByteAt(bytes, 0) != 'B' || ByteAt(bytes, 1) != 'M') {
        return false;
    }
    BmpHeader header = ReadHeader(bytes);
    if (!IsKnown(header) || !IsPictureSize(header.width, header.height)) {
        return false;
    }

    // The rows of the file, each on a multiple of 4 bytes; the last may lack its padding.
    std::span<const uint8_t> stored = BytesFrom(bytes, header.pixelOffset);
    int64_t rowBytes = (header.width * header.depth + 31) / 32 * 4;
    ImageBuffer indices;
    if (header.compression == Compression::Runs8 || header.compression == Compression::Runs4) {
        // A run takes two bytes and holds up to 255 pixels.
        if (header.width * header.height / 128 > std::ssize(stored) ||
            !CreateImage(indices, header.width, header.height, true) ||
            !UnpackRuns(stored, header, indices.pixels)) {
            return false;
        }
        stored = indices.pixels;
        rowBytes = header.width;
        header.depth = 8;
    }
    const int64_t size = (header.height - 1) * rowBytes + (header.width * header.depth + 7) / 8;
    ImageBuffer decoded;
    if (size > std::ssize(stored) || !CreateImage(decoded, header.width, header.height)) {
        return false;
    }

    const BmpColours colours = ReadColours(bytes, header);
    const size_t pixelRowBytes = size_t{4} * decoded.width;
    for (int y = 0; y < decoded.height; y++) {
        const int storedY = header.topDown ? y : decoded.height - 1 - y;
        ConvertRow(stored.subspan(storedY * rowBytes), header.depth, colours,
                   {&decoded.pixels[y * pixelRowBytes], pixelRowBytes});
    }
    picture = std::move(decoded);
    return true;
}
