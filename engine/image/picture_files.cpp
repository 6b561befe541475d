#include "engine/image/picture_files.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/image/bmp.h"
#include "engine/image/dds.h"
#include "engine/image/gif.h"
#include "engine/image/iff.h"
#include "engine/image/jp2.h"
#include "engine/image/jpeg.h"
#include "engine/image/pcx.h"
#include "engine/image/png.h"
#include "engine/image/tga.h"
#include "engine/image/tiff.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

bool LoadFile(std::string_view path, ImageBuffer& picture,
              bool (*decode)(std::span<const uint8_t> bytes, ImageBuffer& picture)) {
    const std::optional<std::vector<uint8_t>> bytes = ReadWholeFile(path);
    return bytes && decode(*bytes, picture);
}

// With hasAlpha if some of it is transparent.
bool DecodeGifFrame(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    if (!DecodeGif(bytes, picture)) {
        return false;
    }
    for (size_t i = 3; i < picture.pixels.size() && !picture.hasAlpha; i += 4) {
        picture.hasAlpha = picture.pixels[i] == 0;
    }
    return true;
}

struct PictureFormat {
    const char* extension;
    bool (*load)(std::string_view path, ImageBuffer& picture, int mode);
};

// In the order in which LoadImageAnyFormat looks for them.
constexpr std::array pictureFormats = {
    PictureFormat{"png", LoadPngFile},   PictureFormat{"jp2", LoadJp2File},
    PictureFormat{"tif", LoadTiffImage}, PictureFormat{"tiff", LoadTiffImage},
    PictureFormat{"tga", LoadTgaImage},  PictureFormat{"jpg", ReadJpegFile},
    PictureFormat{"jpeg", ReadJpegFile}, PictureFormat{"pcx", LoadPcxImage},
    PictureFormat{"bmp", LoadBmpImage},  PictureFormat{"lbm", LoadIffImage},
    PictureFormat{"dds", LoadDdsImage},  PictureFormat{"gif", LoadGifImage},
    PictureFormat{"j2k", LoadJp2File},
};

const PictureFormat* FormatOfExtension(std::string_view path) {
    const auto found = std::find_if(
        pictureFormats.begin(), pictureFormats.end(),
        [&](const PictureFormat& format) { return FileExtensionIs(path, format.extension); });
    return found == pictureFormats.end() ? nullptr : &*found;
}

// Many files are named like another format.
bool LoadNamedOrKnown(const PictureFormat& format, std::string_view path, ImageBuffer& picture,
                      int mode) {
    return format.load(path, picture, mode) || LoadFile(path, picture, DecodeAnyPicture);
}

} // namespace

bool LoadBmpImage(std::string_view path, ImageBuffer& picture, int) {
    return LoadFile(path, picture, DecodeBmp);
}

bool LoadDdsImage(std::string_view path, ImageBuffer& picture, int) {
    return LoadFile(path, picture, DecodeDds);
}

bool LoadGifImage(std::string_view path, ImageBuffer& picture, int) {
    return LoadFile(path, picture, DecodeGifFrame);
}

bool LoadIffImage(std::string_view path, ImageBuffer& picture, int) {
    return LoadFile(path, picture, DecodeIff);
}

bool LoadJp2File(std::string_view path, ImageBuffer& picture, int mode) {
    const std::optional<std::vector<uint8_t>> bytes = ReadWholeFile(path);
    return bytes && LoadJp2Memory(*bytes, picture, mode);
}

bool LoadPcxImage(std::string_view path, ImageBuffer& picture, int) {
    return LoadFile(path, picture, DecodePcx);
}

bool LoadTgaImage(std::string_view path, ImageBuffer& picture, int) {
    return LoadFile(path, picture, DecodeTga);
}

bool LoadTiffImage(std::string_view path, ImageBuffer& picture, int) {
    return LoadFile(path, picture, DecodeTiff);
}

bool ReadJpegFile(std::string_view path, ImageBuffer& picture, int) {
    return LoadFile(path, picture, DecodeJpeg);
}

bool DecodeAnyPicture(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    return LoadPngFileBytes(bytes, picture) || DecodeJpeg(bytes, picture) ||
           DecodeBmp(bytes, picture) || DecodeDds(bytes, picture) ||
           DecodeGifFrame(bytes, picture) || DecodeTiff(bytes, picture) ||
           LoadJp2Memory(bytes, picture) || DecodeIff(bytes, picture) ||
           DecodePcx(bytes, picture) || DecodeTga(bytes, picture);
}

bool FileExtensionIs(std::string_view path, const std::string& name) {
    return strcasecmp(FileExtensionUpper(path).c_str(), name.c_str()) == 0;
}

bool IsPictureExtension(std::string_view path) {
    return FormatOfExtension(path) != nullptr;
}

bool LoadImageByExtension(std::string_view path, ImageBuffer& picture, int mode) {
    const PictureFormat* format = FormatOfExtension(path);
    return format != nullptr && LoadNamedOrKnown(*format, path, picture, mode);
}

bool LoadHeightsByExtension(std::string_view path, ImageBuffer& picture) {
    const auto decodeMap = [](std::span<const uint8_t> bytes, ImageBuffer& heights) {
        GreyNumbers map;
        return (DecodePngNumbers(bytes, map) || DecodeTiffNumbers(bytes, map)) &&
               HeightsOfMap(map, heights);
    };
    return (IsPictureExtension(path) && LoadFile(path, picture, decodeMap)) ||
           LoadImageByExtension(path, picture);
}

bool LoadImageAnyFormat(std::string_view path, ImageBuffer& picture, int mode) {
    for (const PictureFormat& format : pictureFormats) {
        const std::string candidate = WithExtension(path, format.extension);
        if (FileExists(candidate)) {
            return LoadNamedOrKnown(format, candidate, picture, mode);
        }
    }
    return false;
}
