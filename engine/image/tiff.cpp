#include "engine/image/tiff.h"

#include <tiffio.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "engine/image/picture_shapes.h"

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

using OpenedTiff = std::unique_ptr<TIFF, CloseTiff>;

// Null: it is no such file. The bytes outlive it.
OpenedTiff OpenTiff(TiffBytes& file) {
    const std::unique_ptr<TIFFOpenOptions, FreeTiffOptions> options(TIFFOpenOptionsAlloc());
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), maximumAllocation);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), IgnoreMessage, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), IgnoreMessage, nullptr);
    // "m": no mapping into memory.
    return OpenedTiff(TIFFClientOpenExt("picture", "rm", &file, ReadTiff, RefuseToWrite, SeekTiff,
                                        CloseTiffBytes, TiffSize, nullptr, nullptr, options.get()));
}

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

// ---- Numbers

using NumberReader = void (*)(const uint8_t* bytes, std::span<float> numbers);

template <typename Number>
void ReadNumbers(const uint8_t* bytes, std::span<float> numbers) {
    for (float& number : numbers) {
        Number read;
        std::memcpy(&read, bytes, sizeof(read));
        number = static_cast<float>(read);
        bytes += sizeof(read);
    }
}

// Null: they are of another kind.
NumberReader ReaderOfNumbers(int format, int bits) {
    switch (format) {
        case SAMPLEFORMAT_IEEEFP:
            return bits == 32 ? ReadNumbers<float> : bits == 64 ? ReadNumbers<double> : nullptr;
        case SAMPLEFORMAT_INT:
            return bits == 16 ? ReadNumbers<int16_t> : bits == 32 ? ReadNumbers<int32_t> : nullptr;
        case SAMPLEFORMAT_UINT:
            return bits == 16   ? ReadNumbers<uint16_t>
                   : bits == 32 ? ReadNumbers<uint32_t>
                                : nullptr;
        default:
            return nullptr;
    }
}

// False: they are damaged.
bool ReadRows(TIFF& tiff, NumberReader read, GreyNumbers& picture) {
    std::vector<uint8_t> row(static_cast<size_t>(TIFFScanlineSize(&tiff)));
    const size_t width = picture.width;
    for (int y = 0; y < picture.height; y++) {
        if (TIFFReadScanline(&tiff, row.data(), y) != 1) {
            return false;
        }
        read(row.data(), std::span(picture.numbers).subspan(y * width, width));
    }
    return true;
}

bool ReadTiles(TIFF& tiff, NumberReader read, int numberBytes, GreyNumbers& picture) {
    uint32_t tileWidth = 0, tileHeight = 0;
    TIFFGetField(&tiff, TIFFTAG_TILEWIDTH, &tileWidth);
    TIFFGetField(&tiff, TIFFTAG_TILELENGTH, &tileHeight);
    const uint32_t width = picture.width, height = picture.height;
    const uint64_t tileSize = uint64_t{tileWidth} * tileHeight * numberBytes;
    if (tileSize == 0 || tileSize > maximumAllocation ||
        tileSize != static_cast<uint64_t>(TIFFTileSize(&tiff))) {
        return false;
    }
    std::vector<uint8_t> tile(tileSize);
    for (uint32_t y = 0; y < height; y += tileHeight) {
        for (uint32_t x = 0; x < width; x += tileWidth) {
            if (TIFFReadTile(&tiff, tile.data(), x, y, 0, 0) < 0) {
                return false;
            }
            for (uint32_t row = 0; row < std::min(tileHeight, height - y); row++) {
                read(&tile[size_t{row} * tileWidth * numberBytes],
                     std::span(picture.numbers)
                         .subspan(size_t{y + row} * width + x, std::min(tileWidth, width - x)));
            }
        }
    }
    return true;
}

// The library refuses all other numbers, or takes them for shades.
bool HasShades(TIFF& tiff) {
    uint16_t bits = 0, format = 0;
    TIFFGetFieldDefaulted(&tiff, TIFFTAG_BITSPERSAMPLE, &bits);
    TIFFGetFieldDefaulted(&tiff, TIFFTAG_SAMPLEFORMAT, &format);
    return bits <= 16 && format != SAMPLEFORMAT_INT && format != SAMPLEFORMAT_IEEEFP;
}

bool DecodeNumbersAsPicture(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    GreyNumbers numbers;
    return DecodeTiffNumbers(bytes, numbers) && PictureOfNumbers(numbers, picture);
}

bool HasMultipliedColours(TIFF& tiff) {
    uint16_t count = 0;
    const uint16_t* kinds = nullptr;
    return TIFFGetField(&tiff, TIFFTAG_EXTRASAMPLES, &count, &kinds) == 1 && count > 0 &&
           kinds[0] == EXTRASAMPLE_ASSOCALPHA;
}

} // namespace

bool DecodeTiff(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    TiffBytes file{bytes};
    std::vector<uint8_t> tileBuffer; // outlives the library's record
    const OpenedTiff tiff = OpenTiff(file);
    if (tiff && !HasShades(*tiff) && DecodeNumbersAsPicture(bytes, picture)) {
        return true;
    }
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
    const uint32_t orientation = image.orientation;
    image.orientation = image.req_orientation = ORIENTATION_TOPLEFT; // the library only mirrors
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
    TurnUpright(decoded, orientation);
    picture = std::move(decoded);
    return true;
}

bool DecodeTiffNumbers(std::span<const uint8_t> bytes, GreyNumbers& picture) {
    TiffBytes file{bytes};
    std::vector<uint8_t> tileBuffer; // outlives the library's record
    const OpenedTiff tiff = OpenTiff(file);
    uint32_t width = 0, height = 0;
    uint16_t bits = 0, channels = 0, format = 0, photometric = 0, orientation = 0;
    if (!tiff || TIFFGetField(tiff.get(), TIFFTAG_IMAGEWIDTH, &width) != 1 ||
        TIFFGetField(tiff.get(), TIFFTAG_IMAGELENGTH, &height) != 1 ||
        TIFFGetField(tiff.get(), TIFFTAG_PHOTOMETRIC, &photometric) != 1 ||
        TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_BITSPERSAMPLE, &bits) != 1 ||
        TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_SAMPLESPERPIXEL, &channels) != 1 ||
        TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_SAMPLEFORMAT, &format) != 1 ||
        TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_ORIENTATION, &orientation) != 1) {
        return false;
    }
    const NumberReader read = ReaderOfNumbers(format, bits);
    GreyNumbers decoded;
    if (read == nullptr || channels != 1 || photometric != PHOTOMETRIC_MINISBLACK ||
        !CreateGreyNumbers(decoded, width, height)) {
        return false;
    }
    GiveTileBuffer(*tiff, bytes.size(), tileBuffer);
    const bool isRead = TIFFIsTiled(tiff.get()) != 0 ? ReadTiles(*tiff, read, bits / 8, decoded)
                                                     : ReadRows(*tiff, read, decoded);
    if (!isRead || file.leftFile) {
        return false;
    }
    decoded.orientation = orientation;
    decoded.mayBeShades = HasShades(*tiff);
    picture = std::move(decoded);
    return true;
}
