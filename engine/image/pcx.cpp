#include "engine/image/pcx.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "engine/image/byte_fields.h"
#include "engine/image/palette.h"

namespace {

constexpr size_t headerSize = 128;
constexpr size_t longPaletteSize = 1 + 256 * 3; // a mark and the colours, at the end of the file

// Expands runs until the size is reached: a byte of 192 or more repeats the next one as often as
// its lower six bits say, which may be 0; other bytes stand for themselves. No value: the data ends
// before.
std::optional<std::vector<uint8_t>> UnpackRuns(std::span<const uint8_t> packed, size_t size) {
    if (size / 63 > packed.size()) {
        return std::nullopt; // even the longest runs are too short
    }
    std::vector<uint8_t> unpacked;
    unpacked.reserve(size);
    for (size_t i = 0; unpacked.size() < size; i++) {
        if (i >= packed.size()) {
            return std::nullopt;
        }
        if (packed[i] < 192) {
            unpacked.push_back(packed[i]);
        } else {
            const size_t count = std::min<size_t>(packed[i] & 63, size - unpacked.size());
            i++;
            if (i >= packed.size()) {
                return std::nullopt;
            }
            unpacked.insert(unpacked.end(), count, packed[i]);
        }
    }
    return unpacked;
}

// Pictures of 8-bit indices have their colours at the end of the file, others in the header.
Palette ReadPalette(std::span<const uint8_t> bytes, bool manyColours) {
    Palette palette;
    const size_t start = manyColours ? bytes.size() - longPaletteSize + 1 : 16;
    for (size_t i = 0; i < (manyColours ? 256 : 16); i++) {
        std::copy_n(&bytes[start + i * 3], 3, palette.colours[i].begin());
    }
    return palette;
}

} // namespace

bool DecodePcx(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    const int version = ByteAt(bytes, 1);
    const bool packed = ByteAt(bytes, 2) == 1;
    const int depth = ByteAt(bytes, 3); // bits of a pixel in one plane
    const int width = U16At(bytes, 8) - U16At(bytes, 4) + 1;
    const int height = U16At(bytes, 10) - U16At(bytes, 6) + 1;
    const int planes = ByteAt(bytes, 65);
    const size_t planeBytes = U16At(bytes, 66); // of a row
    const bool trueColour = depth == 8 && (planes == 3 || planes == 4);
    const bool manyColours = depth == 8 && planes == 1;
    const bool fewColours =
        (depth == 1 || depth == 2 || depth == 4) && planes >= 1 && planes * depth <= 4;
    if (version != 5 || !(trueColour || manyColours || fewColours) ||
        !IsPictureSize(width, height) || planeBytes * 8 < size_t{1} * width * depth) {
        return false;
    }

    // The rows stand between the header and the long palette.
    const size_t rowBytes = planeBytes * planes;
    const size_t paletteSize = manyColours ? longPaletteSize : 0;
    if (bytes.size() < headerSize + paletteSize) {
        return false;
    }
    std::span<const uint8_t> stored =
        bytes.subspan(headerSize, bytes.size() - headerSize - paletteSize);
    std::optional<std::vector<uint8_t>> unpacked;
    if (packed) {
        unpacked = UnpackRuns(stored, rowBytes * height);
        stored = unpacked ? std::span<const uint8_t>(*unpacked) : std::span<const uint8_t>();
    }
    ImageBuffer decoded;
    if (stored.size() < rowBytes * height || !CreateImage(decoded, width, height)) {
        return false;
    }

    Palette palette = ReadPalette(bytes, manyColours);
    if (planes * depth == 1) { // always black and white
        palette.colours[0] = {0, 0, 0, 255};
        palette.colours[1] = {255, 255, 255, 255};
    }
    for (int y = 0; y < height; y++) {
        const uint8_t* row = &stored[rowBytes * y];
        const std::span<uint8_t> rgba(&decoded.pixels[size_t{4} * width * y], size_t{4} * width);
        if (!trueColour) {
            ColourPixels(palette, row, {depth, planes, planeBytes}, rgba);
            continue;
        }
        for (int x = 0; x < width; x++) {
            for (int plane = 0; plane < 4; plane++) {
                rgba[x * 4 + plane] = plane < planes ? row[planeBytes * plane + x] : 255;
            }
        }
    }
    decoded.hasAlpha = true;
    picture = std::move(decoded);
    return true;
}
