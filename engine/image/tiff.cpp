#include "engine/image/tiff.h"

#include <tiffio.h>

#include <algorithm>
#include <array>
#include <bit>
#include <memory>
#include <utility>
#include <vector>

namespace {

// Largest piece of memory that the library may take at once.
constexpr tmsize_t maximumAllocation = 4 * maximumPicturePixels;

// The library reads from this as from a file.
struct TiffBytes {
    std::span<const uint8_t> bytes;
    uint64_t position = 0;
    bool leftFile = false; // something was looked for behind the end
};

tmsize_t ReadTiff(thandle_t handle, void* target, tmsize_t size) {
    TiffBytes& file = *static_cast<TiffBytes*>(handle);
    const uint64_t left = file.bytes.size() - std::min<uint64_t>(file.position, file.bytes.size());
    const uint64_t taken = std::min(left, static_cast<uint64_t>(std::max<tmsize_t>(0, size)));
    std::copy_n(file.bytes.end() - left, taken, static_cast<uint8_t*>(target));
    file.position += taken;
    file.leftFile |= static_cast<tmsize_t>(taken) < size;
    return static_cast<tmsize_t>(taken);
}

tmsize_t RefuseToWrite(thandle_t, void*, tmsize_t) {
    return 0;
}

toff_t SeekTiff(thandle_t handle, toff_t offset, int origin) {
    TiffBytes& file = *static_cast<TiffBytes*>(handle);
    const uint64_t start = origin == SEEK_CUR   ? file.position
                           : origin == SEEK_END ? file.bytes.size()
                                                : 0;
    file.position = start + offset;
    return file.position;
}

int CloseTiffBytes(thandle_t) {
    return 0;
}

toff_t TiffSize(thandle_t handle) {
    return static_cast<TiffBytes*>(handle)->bytes.size();
}

// Keeps the library from printing.
int IgnoreMessage(TIFF*, void*, const char*, const char*, va_list) {
    return 1;
}

struct CloseTiff {
    void operator()(TIFF* tiff) const { TIFFClose(tiff); }
};
struct FreeTiffOptions {
    void operator()(TIFFOpenOptions* options) const { TIFFOpenOptionsFree(options); }
};

// Draws a part of a grey picture, with its alpha. The library's own way loses its place in tiles
// that the picture's edge cuts, when a pixel has more than one byte.
void PutGreyPixels(TIFFRGBAImage* image, uint32_t* target, uint32_t, uint32_t, uint32_t width,
                   uint32_t height, int32_t sourceSkip, int32_t targetSkip, unsigned char* source) {
    const int valueBytes = image->bitspersample / 8;
    const int pixelBytes = valueBytes * image->samplesperpixel;
    const bool hasAlpha = image->alpha != 0 && image->samplesperpixel > 1;
    for (uint32_t row = 0; row < height; row++) {
        for (uint32_t i = 0; i < width; i++) {
            // The last byte is a value's highest one. The map has opaque pixels.
            *target = *image->BWmap[source[valueBytes - 1]];
            if (hasAlpha) {
                *target = (*target & 0xFFFFFF) | uint32_t{source[2 * valueBytes - 1]} << 24;
            }
            target++;
            source += pixelBytes;
        }
        target += targetSkip;
        source += ptrdiff_t{sourceSkip} * pixelBytes;
    }
}

void UseOwnRules(TIFFRGBAImage& image) {
    const bool isGrey =
        image.photometric == PHOTOMETRIC_MINISBLACK || image.photometric == PHOTOMETRIC_MINISWHITE;
    if (isGrey && image.isContig != 0 && image.bitspersample % 8 == 0) {
        image.put.contig = PutGreyPixels;
    }
    // For each alpha, what colours become when they are multiplied by it. They stay as they are.
    for (int i = 0; image.UaToAa != nullptr && i < 256 * 256; i++) {
        image.UaToAa[i] = static_cast<uint8_t>(i);
    }
}

// The library rounds up the size of its own buffer, and then refuses plain tiles of another size.
void GiveTileBuffer(TIFF& tiff, size_t fileSize, std::vector<uint8_t>& buffer) {
    uint16_t compression = 0;
    const tmsize_t size = TIFFIsTiled(&tiff) != 0 ? TIFFTileSize(&tiff) : 0;
    if (size > 0 && static_cast<size_t>(size) <= fileSize &&
        TIFFGetFieldDefaulted(&tiff, TIFFTAG_COMPRESSION, &compression) == 1 &&
        compression == COMPRESSION_NONE) {
        buffer.resize(static_cast<size_t>(size));
        TIFFReadBufferSetup(&tiff, buffer.data(), size);
    }
}

bool HasMultipliedColours(TIFF& tiff) {
    uint16_t count = 0;
    const uint16_t* kinds = nullptr;
    return TIFFGetField(&tiff, TIFFTAG_EXTRASAMPLES, &count, &kinds) == 1 && count > 0 &&
           kinds[0] == EXTRASAMPLE_ASSOCALPHA;
}

} // namespace

bool DecodeTiff(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    const std::unique_ptr<TIFFOpenOptions, FreeTiffOptions> options(TIFFOpenOptionsAlloc());
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), maximumAllocation);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), IgnoreMessage, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), IgnoreMessage, nullptr);
    TiffBytes file{bytes};
    std::vector<uint8_t> tileBuffer; // outlives the library's record
    // "m": no mapping into memory.
    const std::unique_ptr<TIFF, CloseTiff> tiff(
        TIFFClientOpenExt("picture", "rm", &file, ReadTiff, RefuseToWrite, SeekTiff, CloseTiffBytes,
                          TiffSize, nullptr, nullptr, options.get()));
    uint32_t width = 0, height = 0;
    ImageBuffer decoded;
    if (!tiff || TIFFGetField(tiff.get(), TIFFTAG_IMAGEWIDTH, &width) != 1 ||
        TIFFGetField(tiff.get(), TIFFTAG_IMAGELENGTH, &height) != 1 ||
        !CreateImage(decoded, width, height)) {
        return false;
    }

    // The library writes R into the lowest byte of each pixel's number. It stops at damage, but not
    // when the colours of an indexed picture were cut off: it would show greys.
    static_assert(std::endian::native == std::endian::little);
    std::array<char, 1024> message;
    TIFFRGBAImage image;
    if (TIFFRGBAImageOK(tiff.get(), message.data()) != 1 ||
        TIFFRGBAImageBegin(&image, tiff.get(), 1, message.data()) != 1) {
        return false;
    }
    GiveTileBuffer(*tiff, bytes.size(), tileBuffer);
    UseOwnRules(image);
    image.req_orientation = ORIENTATION_TOPLEFT;
    const bool isRead = TIFFRGBAImageGet(&image, reinterpret_cast<uint32_t*>(decoded.pixels.data()),
                                         width, height) == 1;
    decoded.hasAlpha = image.alpha != 0;
    TIFFRGBAImageEnd(&image);
    if (!isRead || file.leftFile) {
        return false;
    }
    if (decoded.hasAlpha && HasMultipliedColours(*tiff)) {
        DivideByAlpha(decoded);
    }
    picture = std::move(decoded);
    return true;
}
