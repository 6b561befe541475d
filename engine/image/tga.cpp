#include "engine/image/tga.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "engine/image/byte_fields.h"
#include "engine/image/palette.h"

namespace {

// Image types; runLength is added for packed ones.
constexpr int colourMapped = 1;
constexpr int trueColour = 2;
constexpr int greyLevels = 3;
constexpr int runLength = 8;

// Bits of the image descriptor. Its low four bits count the alpha bits.
constexpr int rightToLeft = 0x10;
constexpr int topToBottom = 0x20;
constexpr int interleaved = 0xC0;

constexpr size_t headerSize = 18;

// Expands runs until the size is reached: a byte c of 128 or more repeats the next pixel c - 127
// times, a smaller one stands before c + 1 pixels. No value: the data ends before.
std::optional<std::vector<uint8_t>> UnpackRuns(std::span<const uint8_t> packed, size_t pixelBytes,
                                               size_t size) {
    if (size / (128 * pixelBytes) > packed.size() / (1 + pixelBytes)) {
        return std::nullopt; // even the longest runs are too short
    }
    std::vector<uint8_t> pixels(size);
    size_t done = 0;
    while (done < size) {
        if (packed.empty()) {
            return std::nullopt;
        }
        const bool repeat = packed[0] >= 128;
        const size_t count = std::min<size_t>((packed[0] & 127) + 1, (size - done) / pixelBytes);
        const size_t stored = (repeat ? 1 : count) * pixelBytes;
        if (stored > packed.size() - 1) {
            return std::nullopt;
        }
        for (size_t i = 0; i < count; i++) {
            std::copy_n(&packed[1 + (repeat ? 0 : i * pixelBytes)], pixelBytes, &pixels[done]);
            done += pixelBytes;
        }
        packed = packed.subspan(1 + stored);
    }
    return pixels;
}

// Stored colours are B, G, R and perhaps A, or five bits each with red on top.
template <size_t storedBytes>
void ReadColoursOf(const uint8_t* stored, size_t count, uint8_t* rgba) {
    for (size_t i = 0; i < count; i++, stored += storedBytes, rgba += 4) {
        if constexpr (storedBytes == 2) {
            const int bits = stored[0] | stored[1] << 8;
            for (int channel = 0; channel < 3; channel++) {
                const int value = bits >> (10 - 5 * channel) & 31;
                rgba[channel] = static_cast<uint8_t>(value << 3 | value >> 2);
            }
        } else {
            rgba[0] = stored[2];
            rgba[1] = stored[1];
            rgba[2] = stored[0];
        }
        rgba[3] = storedBytes == 4 ? stored[3] : 255;
    }
}

void ReadColours(const uint8_t* stored, size_t storedBytes, size_t count, uint8_t* rgba) {
    if (storedBytes == 2) {
        ReadColoursOf<2>(stored, count, rgba);
    } else if (storedBytes == 3) {
        ReadColoursOf<3>(stored, count, rgba);
    } else {
        ReadColoursOf<4>(stored, count, rgba);
    }
}

bool IsColour(size_t storedBytes) {
    return storedBytes >= 2 && storedBytes <= 4;
}

void ConvertRow(const uint8_t* stored, int type, size_t pixelBytes, const Palette& palette,
                std::span<uint8_t> row) {
    const size_t width = row.size() / 4;
    if (type == trueColour) {
        ReadColours(stored, pixelBytes, width, row.data());
    } else if (type == colourMapped) {
        ColourPixels(palette, stored, {}, row);
    } else if (pixelBytes == 1) {
        std::copy_n(stored, row.size(), row.begin());
    } else { // grey with alpha
        for (size_t x = 0; x < width; x++) {
            std::fill_n(&row[x * 4], 3, stored[x * 2]);
            row[x * 4 + 3] = stored[x * 2 + 1];
        }
    }
}

void MirrorRow(std::span<uint8_t> row, size_t pixelBytes) {
    for (size_t left = 0, right = row.size() - pixelBytes; left < right;
         left += pixelBytes, right -= pixelBytes) {
        std::swap_ranges(&row[left], &row[left] + pixelBytes, &row[right]);
    }
}

} // namespace

bool DecodeTga(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    // Header. The origin only tells where the picture stood on the screen.
    const int type = ByteAt(bytes, 2) & ~runLength;
    const size_t mapStart = U16At(bytes, 3);
    const size_t mapLength = ByteAt(bytes, 1) == 1 ? U16At(bytes, 5) : 0;
    const size_t mapEntryBytes = (ByteAt(bytes, 7) + 7) / 8;
    const int width = U16At(bytes, 12);
    const int height = U16At(bytes, 14);
    const size_t pixelBytes = (ByteAt(bytes, 16) + 7) / 8;
    const int descriptor = ByteAt(bytes, 17);
    const bool known =
        (type == colourMapped && pixelBytes == 1 && mapLength > 0 && IsColour(mapEntryBytes)) ||
        (type == trueColour && IsColour(pixelBytes)) ||
        (type == greyLevels && (pixelBytes == 1 || pixelBytes == 2));
    if (!known || (descriptor & interleaved) != 0) {
        return false;
    }

    // The stored pixels follow the identification and the colour map.
    const size_t mapOffset = headerSize + ByteAt(bytes, 0);
    const size_t pixelOffset = mapOffset + mapLength * mapEntryBytes;
    std::span<const uint8_t> stored = BytesFrom(bytes, pixelOffset);
    const size_t size = size_t{1} * width * height * pixelBytes;
    std::optional<std::vector<uint8_t>> unpacked;
    if ((ByteAt(bytes, 2) & runLength) != 0) {
        unpacked = UnpackRuns(stored, pixelBytes, size);
        stored = unpacked ? std::span<const uint8_t>(*unpacked) : std::span<const uint8_t>();
    }
    ImageBuffer decoded;
    if (size == 0 || stored.size() < size ||
        !CreateImage(decoded, width, height, type == greyLevels && pixelBytes == 1)) {
        return false;
    }

    Palette palette;
    if (type == colourMapped && mapStart < palette.colours.size()) {
        ReadColours(&bytes[mapOffset], mapEntryBytes,
                    std::min(mapLength, palette.colours.size() - mapStart),
                    palette.colours[mapStart].data());
    }

    const size_t targetBytes = decoded.grey ? 1 : 4;
    const size_t rowSize = targetBytes * width;
    for (int y = 0; y < height; y++) {
        const int storedY = (descriptor & topToBottom) != 0 ? y : height - 1 - y;
        const std::span<uint8_t> row(&decoded.pixels[y * rowSize], rowSize);
        ConvertRow(&stored[size_t{1} * storedY * width * pixelBytes], type, pixelBytes, palette,
                   row);
        if ((descriptor & rightToLeft) != 0) {
            MirrorRow(row, targetBytes);
        }
    }
    decoded.hasAlpha = pixelBytes == 4 || (type == greyLevels && pixelBytes == 2);
    picture = std::move(decoded);
    return true;
}
