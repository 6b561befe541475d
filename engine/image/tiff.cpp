#include "engine/image/tiff.h"

#include <tiffio.h>

#include <algorithm>
#include <bit>
#include <memory>
#include <utility>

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

} // namespace

bool DecodeTiff(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    const std::unique_ptr<TIFFOpenOptions, FreeTiffOptions> options(TIFFOpenOptionsAlloc());
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), maximumAllocation);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), IgnoreMessage, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), IgnoreMessage, nullptr);
    TiffBytes file{bytes};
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
    if (TIFFReadRGBAImageOriented(tiff.get(), width, height,
                                  reinterpret_cast<uint32_t*>(decoded.pixels.data()),
                                  ORIENTATION_TOPLEFT, 1) != 1 ||
        file.leftFile) {
        return false;
    }
    FillImageAlpha(decoded, 255);
    picture = std::move(decoded);
    return true;
}
