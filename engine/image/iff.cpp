#include "engine/image/iff.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/image/byte_fields.h"
#include "engine/image/palette.h"

namespace {

// Big-endian, unlike other pictures.
int BigU16At(std::span<const uint8_t> bytes, size_t offset) {
    return ByteAt(bytes, offset) << 8 | ByteAt(bytes, offset + 1);
}

// The data of a chunk, as long as its length field says; empty when it is missing or cut off.
std::span<const uint8_t> ChunkData(std::span<const uint8_t> bytes, std::string_view name) {
    const std::optional<size_t> start = FindIffChunk(bytes, name);
    if (!start) {
        return {};
    }
    const size_t length =
        size_t{1} * BigU16At(bytes, *start - 4) << 16 | BigU16At(bytes, *start - 2);
    return length <= bytes.size() - *start ? bytes.subspan(*start, length)
                                           : std::span<const uint8_t>();
}

// Expands runs until the size is reached or the data ends: a control byte n of 0 to 127 stands
// before n + 1 bytes, one of -127 to -1 repeats the next byte 1 - n times, -128 means nothing.
std::vector<uint8_t> UnpackRuns(std::span<const uint8_t> packed, size_t size) {
    std::vector<uint8_t> unpacked;
    size_t i = 0;
    while (unpacked.size() < size && i < packed.size()) {
        const int control = static_cast<int8_t>(packed[i++]);
        const size_t count = control >= 0 ? control + 1 : control == -128 ? 0 : 1 - control;
        const size_t taken = std::min(count, size - unpacked.size());
        if (control >= 0) {
            const size_t stored = std::min(taken, packed.size() - i);
            unpacked.insert(unpacked.end(), packed.begin() + i, packed.begin() + i + stored);
            i += count;
        } else if (count > 0 && i < packed.size()) {
            unpacked.insert(unpacked.end(), taken, packed[i++]);
        }
    }
    return unpacked;
}

} // namespace

std::optional<size_t> FindIffChunk(std::span<const uint8_t> bytes, std::string_view name) {
    const auto found = std::search(bytes.begin(), bytes.end(), name.begin(), name.end());
    if (bytes.end() - found < 8) {
        return std::nullopt;
    }
    return found - bytes.begin() + 8;
}

bool DecodeIff(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    const std::span<const uint8_t> header = ChunkData(bytes, "BMHD");
    const std::span<const uint8_t> map = ChunkData(bytes, "CMAP");
    std::span<const uint8_t> body = ChunkData(bytes, "BODY");
    const int width = BigU16At(header, 0);
    const int height = BigU16At(header, 2);
    const int planes = ByteAt(header, 8);
    const bool hasMask = ByteAt(header, 9) == 1;
    const bool packed = ByteAt(header, 10) != 0;
    if (map.empty() || !IsPictureSize(width, height)) {
        return false;
    }

    // "ILBM" files hold one line of bits for each plane of a row, "PBM " files a byte for each
    // pixel. Lines fill an even number of bytes, though some writers leave that out for bytes.
    constexpr std::string_view planarType = "ILBM";
    const std::span<const uint8_t> form =
        BytesFrom(bytes, FindIffChunk(bytes, "FORM").value_or(bytes.size()));
    const bool planar = form.size() >= planarType.size() &&
                        std::equal(planarType.begin(), planarType.end(), form.begin());
    IndexLayout layout;
    layout.planeBytes = (width + 1) / 2 * 2;
    if (planar) {
        layout = {1, planes, static_cast<size_t>((width + 15) / 16 * 2)};
    }
    if (layout.planes < 1 || layout.planes > 8) {
        return false;
    }
    size_t rowBytes = layout.planeBytes * (layout.planes + (planar && hasMask ? 1 : 0));
    std::vector<uint8_t> unpacked;
    if (packed) {
        unpacked = UnpackRuns(body, rowBytes * height);
        body = unpacked;
    }
    if (!planar && body.size() < rowBytes * height) {
        rowBytes = width;
    }
    ImageBuffer decoded;
    if (body.size() < rowBytes * height || !CreateImage(decoded, width, height)) {
        return false;
    }

    Palette palette;
    for (size_t i = 0; i < std::min<size_t>(map.size() / 3, 256); i++) {
        std::copy_n(&map[i * 3], 3, palette.colours[i].begin());
    }
    const size_t pixelRowBytes = size_t{4} * width;
    for (int y = 0; y < height; y++) {
        ColourPixels(palette, &body[rowBytes * y], layout,
                     {&decoded.pixels[y * pixelRowBytes], pixelRowBytes});
    }
    decoded.hasAlpha = true;
    picture = std::move(decoded);
    return true;
}
