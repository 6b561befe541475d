#include "engine/image/png.h"

#include <libdeflate.h>

#include <algorithm>
#include <array>
#include <new>
#include <optional>

#include "engine/image/palette.h"
#include "engine/image/png_filters.h"
#include "engine/io/deflate_decoder.h"
#include "engine/io/packing.h"
#include "platform/files/files.h"
#include "platform/jobs/jobs.h"

namespace {

enum class ColourType : uint8_t { Grey = 0, Rgb = 2, Palette = 3, GreyAlpha = 4, Rgba = 6 };

constexpr std::array<uint8_t, 8> signature = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1a, '\n'};
constexpr size_t headerSize = 13; // the data of the IHDR chunk
constexpr size_t chunkFrame = 12; // length, type and CRC around a chunk's data

uint32_t BigEndianAt(std::span<const uint8_t> bytes, size_t offset) {
    return static_cast<uint32_t>(bytes[offset]) << 24 | bytes[offset + 1] << 16 |
           bytes[offset + 2] << 8 | bytes[offset + 3];
}

void SetBigEndian(uint8_t* target, uint32_t value) {
    for (int i = 0; i < 4; i++) {
        target[i] = static_cast<uint8_t>(value >> (24 - 8 * i));
    }
}

// ---- Reading

struct PngFile {
    int width = 0, height = 0;
    int depth = 0; // bits of a sample
    ColourType colourType = ColourType::Grey;
    bool interlaced = false;
    std::span<const uint8_t> palette; // R, G, B of each colour
    // The A of the palette's first colours, or the 16-bit samples of the one transparent colour.
    std::span<const uint8_t> transparency;
    std::span<const uint8_t> packedRows; // a zlib stream
    std::vector<uint8_t> joined;         // holds the stream when the file has it in pieces
};

int ChannelCount(ColourType type) {
    switch (type) {
        case ColourType::Rgb:
            return 3;
        case ColourType::GreyAlpha:
            return 2;
        case ColourType::Rgba:
            return 4;
        default:
            return 1;
    }
}

bool IsKnownFormat(ColourType type, int depth) {
    switch (type) {
        case ColourType::Grey:
            return depth == 1 || depth == 2 || depth == 4 || depth == 8 || depth == 16;
        case ColourType::Palette:
            return depth == 1 || depth == 2 || depth == 4 || depth == 8;
        case ColourType::Rgb:
        case ColourType::GreyAlpha:
        case ColourType::Rgba:
            return depth == 8 || depth == 16;
    }
    return false;
}

bool IsChunk(std::span<const uint8_t> chunk, std::string_view type) {
    return std::equal(type.begin(), type.end(), chunk.begin() + 4);
}

// Finds the file's parts. False: it is damaged.
bool ParseFile(std::span<const uint8_t> bytes, PngFile& file) {
    std::vector<std::span<const uint8_t>> pieces;
    bytes = bytes.subspan(std::min(bytes.size(), signature.size()));
    for (bool first = true; bytes.size() >= chunkFrame; first = false) {
        const size_t length = BigEndianAt(bytes, 0);
        if (length > bytes.size() - chunkFrame) {
            break; // cut; the rows tell whether that matters
        }
        const std::span<const uint8_t> chunk = bytes.first(length + chunkFrame);
        const std::span<const uint8_t> data = chunk.subspan(8, length);
        bytes = bytes.subspan(chunk.size());
        if (first) {
            if (!IsChunk(chunk, "IHDR") || length != headerSize ||
                BigEndianAt(chunk, 8 + length) !=
                    libdeflate_crc32(0, chunk.data() + 4, length + 4) ||
                !IsPictureSize(BigEndianAt(data, 0), BigEndianAt(data, 4))) {
                return false;
            }
            file.width = static_cast<int>(BigEndianAt(data, 0));
            file.height = static_cast<int>(BigEndianAt(data, 4));
            file.depth = data[8];
            file.colourType = static_cast<ColourType>(data[9]);
            file.interlaced = data[12] != 0;
        } else if (IsChunk(chunk, "PLTE")) {
            file.palette = data;
        } else if (IsChunk(chunk, "tRNS")) {
            file.transparency = data;
        } else if (IsChunk(chunk, "IDAT")) {
            pieces.push_back(data);
        } else if (IsChunk(chunk, "IEND")) {
            break;
        }
    }
    if (!IsKnownFormat(file.colourType, file.depth) || pieces.empty() ||
        (file.colourType == ColourType::Palette && file.palette.size() < 3)) {
        return false;
    }
    file.packedRows = pieces[0];
    if (pieces.size() > 1) {
        for (const std::span<const uint8_t> piece : pieces) {
            file.joined.insert(file.joined.end(), piece.begin(), piece.end());
        }
        file.packedRows = file.joined;
    }
    return true;
}

// The pixels that one pass of an interlaced picture fills.
struct Pass {
    int x, y, stepX, stepY;
    int Width(const PngFile& file) const { return (file.width - x + stepX - 1) / stepX; }
    int Height(const PngFile& file) const { return (file.height - y + stepY - 1) / stepY; }
};

constexpr Pass wholePicture = {0, 0, 1, 1};
constexpr std::array<Pass, 7> interlacePasses = {{{0, 0, 8, 8},
                                                  {4, 0, 8, 8},
                                                  {0, 4, 4, 8},
                                                  {2, 0, 4, 4},
                                                  {0, 2, 2, 4},
                                                  {1, 0, 2, 2},
                                                  {0, 1, 1, 2}}};

std::span<const Pass> PassesOf(const PngFile& file) {
    return file.interlaced ? std::span<const Pass>(interlacePasses) : std::span(&wholePicture, 1);
}

// Bytes of a row, without the one that names its filter.
size_t RowSize(const PngFile& file, int width) {
    const size_t bits = size_t{1} * ChannelCount(file.colourType) * file.depth;
    return (width * bits + 7) / 8;
}

// Bytes of the filtered rows of all passes.
size_t FilteredSize(const PngFile& file) {
    size_t size = 0;
    for (const Pass& pass : PassesOf(file)) {
        if (pass.Width(file) > 0) {
            size += pass.Height(file) * (1 + RowSize(file, pass.Width(file)));
        }
    }
    return size;
}

// Some encoders write more rows than the picture has. Reads behind the last row end here, too.
constexpr size_t spaceBehindRows = 4096;

// Resizes the vector and unpacks the filtered rows behind the space. False: they are damaged.
bool UnpackRows(const PngFile& file, size_t spaceBefore, std::vector<uint8_t>& bytes) {
    const size_t size = FilteredSize(file);
    constexpr size_t zlibHeader = 2;
    if (file.packedRows.size() < zlibHeader || !MayUnpackTo(file.packedRows.size(), size)) {
        return false;
    }
    try {
        bytes.resize(spaceBefore + size + spaceBehindRows);
    } catch (const std::bad_alloc&) {
        return false;
    }
    const std::optional<size_t> written =
        Unpack(file.packedRows.subspan(zlibHeader), std::span(bytes).subspan(spaceBefore));
    return written && *written >= size;
}

// One byte for each sample of a row: the upper eight bits, or the whole range of a shorter one.
// Palette numbers stay as they are.
void ExpandSamples(const PngFile& file, const uint8_t* row, std::span<uint8_t> samples) {
    if (file.depth == 16) {
        for (size_t i = 0; i < samples.size(); i++) {
            samples[i] = row[2 * i];
        }
        return;
    }
    const int scale = file.colourType == ColourType::Palette ? 1 : 255 / ((1 << file.depth) - 1);
    for (size_t i = 0; i < samples.size(); i++) {
        samples[i] = static_cast<uint8_t>(PackedNumberAt(row, i, file.depth) * scale);
    }
}

// Writes a row's samples as pixels that stand `step` apart.
void PlacePixels(const PngFile& file, std::span<const uint8_t> samples, bool paletteNumbers,
                 uint8_t alpha, uint8_t* target, int step) {
    switch (file.colourType) {
        case ColourType::Grey:
            for (const uint8_t grey : samples) {
                const int bytes = file.transparency.empty() ? 1 : 4;
                std::fill_n(target, bytes, grey);
                target += bytes * step;
            }
            break;
        case ColourType::Palette:
            for (const uint8_t number : samples) {
                if (paletteNumbers) {
                    *target = number;
                    target += step;
                    continue;
                }
                const size_t colour = 3 * size_t{number};
                const bool known = colour + 3 <= file.palette.size();
                for (int i = 0; i < 3; i++) {
                    target[i] = known ? file.palette[colour + i] : 0;
                }
                target[3] = 255;
                target += 4 * step;
            }
            break;
        case ColourType::GreyAlpha:
            for (size_t i = 0; i < samples.size(); i += 2) {
                std::fill_n(target, 3, samples[i]);
                target[3] = samples[i + 1];
                target += 4 * step;
            }
            break;
        case ColourType::Rgb:
            for (size_t i = 0; i < samples.size(); i += 3) {
                std::copy_n(&samples[i], 3, target);
                target[3] = alpha;
                target += 4 * step;
            }
            break;
        case ColourType::Rgba:
            for (size_t i = 0; i < samples.size(); i += 4) {
                std::copy_n(&samples[i], 4, target);
                target += 4 * step;
            }
            break;
    }
}

bool NamesTransparentColours(const PngFile& file) {
    if (file.colourType == ColourType::Palette) {
        return std::ranges::any_of(file.transparency, [](uint8_t alpha) { return alpha < 255; });
    }
    return (file.colourType == ColourType::Grey || file.colourType == ColourType::Rgb) &&
           file.transparency.size() == size_t{2} * ChannelCount(file.colourType);
}

int SampleAt(const uint8_t* row, size_t sample, int depth) {
    return depth == 16 ? row[2 * sample] << 8 | row[2 * sample + 1]
                       : PackedNumberAt(row, sample, depth);
}

// The A of a pixel in a row as the file has it.
uint8_t TransparencyAt(const PngFile& file, const uint8_t* row, size_t pixel) {
    if (file.colourType == ColourType::Palette) {
        const size_t number = SampleAt(row, pixel, file.depth);
        return number < file.transparency.size() ? file.transparency[number] : 255;
    }
    const size_t channels = ChannelCount(file.colourType);
    for (size_t i = 0; i < channels; i++) {
        if (SampleAt(row, pixel * channels + i, file.depth) !=
            SampleAt(file.transparency.data(), i, 16)) {
            return 255;
        }
    }
    return 0;
}

bool DecodeRows(const PngFile& file, bool paletteNumbers, uint8_t alpha, ImageBuffer& picture) {
    std::vector<uint8_t> unpacked;
    if (!UnpackRows(file, 0, unpacked) ||
        !CreateImage(
            picture, file.width, file.height,
            (file.colourType == ColourType::Grey && file.transparency.empty()) || paletteNumbers)) {
        return false;
    }
    uint8_t* rows = unpacked.data();
    const int channels = ChannelCount(file.colourType);
    const int sampleBytes = std::max(file.depth / 8, 1);
    const size_t pixelBytes = picture.grey ? 1 : 4;
    const std::vector<uint8_t> zeros(RowSize(file, file.width));
    std::vector<uint8_t> samples;
    for (const Pass& pass : PassesOf(file)) {
        const int width = pass.Width(file);
        const size_t rowSize = RowSize(file, width);
        const uint8_t* above = zeros.data();
        for (int y = pass.y; width > 0 && y < file.height; y += pass.stepY) {
            const auto filter = static_cast<PngFilter>(*rows++);
            UndoPngFilter(filter, {rows, rowSize}, above, channels * sampleBytes);
            std::span<const uint8_t> bytes(rows, rowSize);
            if (file.depth != 8) {
                samples.resize(size_t{1} * width * channels);
                ExpandSamples(file, rows, samples);
                bytes = samples;
            }
            const size_t first = size_t{1} * y * file.width + pass.x;
            PlacePixels(file, bytes, paletteNumbers, alpha, &picture.pixels[first * pixelBytes],
                        pass.stepX);
            for (int x = 0; x < width && !file.transparency.empty(); x++) {
                picture.pixels[4 * (first + size_t{1} * x * pass.stepX) + 3] =
                    TransparencyAt(file, rows, x);
            }
            above = rows;
            rows += rowSize;
        }
    }
    return true;
}

// Nearly all pictures: RGB or RGBA in bytes, not interlaced. The filtered rows lie at the end of
// the picture's own memory, where the pixels never catch up with them.
bool DecodePlainRows(const PngFile& file, uint8_t alpha, ImageBuffer& picture) {
    const int channels = ChannelCount(file.colourType);
    const size_t pixelCount = size_t{1} * file.width * file.height;
    const size_t start = pixelCount * (4 - channels);
    if (!UnpackRows(file, start, picture.pixels)) {
        return false;
    }
    const size_t rowSize = size_t{4} * file.width;
    const std::vector<uint8_t> zeros(rowSize);
    const uint8_t* filtered = picture.pixels.data() + start;
    const uint8_t* above = zeros.data();
    uint8_t* row = picture.pixels.data();
    for (int y = 0; y < file.height; y++) {
        const auto filter = static_cast<PngFilter>(*filtered++);
        UndoPngFilterToRgba(filter, filtered, channels, above, {row, rowSize}, alpha);
        filtered += size_t{1} * channels * file.width;
        above = row;
        row += rowSize;
    }
    picture.pixels.resize(pixelCount * 4);
    picture.width = file.width;
    picture.height = file.height;
    return true;
}

// The A byte of all pixels of an RGB picture; modes that look at the colour change it afterwards.
uint8_t PlainAlpha(int mode, uint8_t alpha) {
    switch (mode) {
        case 1:
        case 6:
        case 7:
            return alpha;
        case 3:
            return 128;
        case 4:
            return 70;
        case 5:
            return 150;
        default:
            return 255;
    }
}

uint8_t AlphaOfBrightness(const uint8_t* pixel, bool fromFile) {
    constexpr float unit = 0.003921569f; // 1 / 255
    const float brightness =
        pixel[0] * unit * 0.2f + pixel[1] * unit * 0.7f + pixel[2] * unit * 0.1f;
    if (brightness > 0.7f) {
        return 255;
    }
    if (!fromFile) {
        return static_cast<uint8_t>(brightness * 364.2857f);
    }
    return brightness >= 0.2f ? static_cast<uint8_t>((brightness - 0.2f) * 255 * 2) : 0;
}

void ApplyColourAlpha(ImageBuffer& picture, int mode, bool fromFile) {
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        uint8_t* pixel = &picture.pixels[i];
        if (mode == 2) {
            pixel[3] = AlphaOfBrightness(pixel, fromFile);
        } else if (mode == 1 && pixel[0] + pixel[1] + pixel[2] < 10) {
            pixel[3] = 0;
        } else if (mode == 7 && pixel[0] >= 253 && pixel[1] <= 2 && pixel[2] >= 253) {
            std::fill_n(pixel, 4, uint8_t{0});
        }
    }
}

bool DecodePng(std::span<const uint8_t> bytes, ImageBuffer& picture, int mode, uint8_t alpha,
               bool fromFile) {
    PngFile file;
    if (!ParseFile(bytes, file)) {
        return false;
    }
    const bool isRgb = file.colourType == ColourType::Rgb;
    const bool isRgba = file.colourType == ColourType::Rgba;
    const bool paletteNumbers = mode == 88 && file.colourType == ColourType::Palette;
    const bool isKeyed = fromFile && !paletteNumbers && NamesTransparentColours(file);
    if (!isKeyed) {
        file.transparency = {};
    }
    const bool isPlain = (isRgb || isRgba) && file.depth == 8 && !file.interlaced && !isKeyed;
    const uint8_t plainAlpha = PlainAlpha(mode, alpha);
    ImageBuffer read;
    if (isPlain ? !DecodePlainRows(file, plainAlpha, read)
                : !DecodeRows(file, paletteNumbers, plainAlpha, read)) {
        return false;
    }
    read.hasAlpha = isRgba || isKeyed || file.colourType == ColourType::GreyAlpha;
    if (isRgb && !isKeyed && (mode == 1 || mode == 2 || mode == 7)) {
        ApplyColourAlpha(read, mode, fromFile);
    }
    picture = std::move(read);
    return true;
}

// ---- Writing

// Writes a row with its filter byte. Pixels lie pixelBytes apart and are stored by their first
// channels.
template <int channels, int pixelBytes>
void FilterRow(PngFilter filter, const uint8_t* pixels, const uint8_t* above, int width,
               uint8_t* target) {
    const auto write = [&](auto guess) {
        for (int x = 0; x < width; x++) {
            for (int i = 0; i < channels; i++) {
                const int place = x * pixelBytes + i;
                const int left = x > 0 ? pixels[place - pixelBytes] : 0;
                const int up = above != nullptr ? above[place] : 0;
                *target++ = static_cast<uint8_t>(pixels[place] - guess(left, up));
            }
        }
    };
    *target++ = static_cast<uint8_t>(filter);
    switch (filter) {
        case PngFilter::Sub:
            write([](int left, int) { return left; });
            break;
        case PngFilter::Up:
            write([](int, int up) { return up; });
            break;
        case PngFilter::Average:
            write([](int left, int up) { return (left + up) / 2; });
            break;
        default:
            write([](int, int) { return 0; });
    }
}

// A chunk's data is appended between these two.
size_t BeginChunk(std::vector<uint8_t>& png, std::string_view type) {
    png.resize(png.size() + 4);
    png.insert(png.end(), type.begin(), type.end());
    return png.size();
}

void EndChunk(std::vector<uint8_t>& png, size_t start) {
    const size_t size = png.size() - start;
    SetBigEndian(&png[start - 8], static_cast<uint32_t>(size));
    const uint32_t crc = libdeflate_crc32(0, &png[start - 4], size + 4);
    png.resize(png.size() + 4);
    SetBigEndian(&png[png.size() - 4], crc);
}

template <int channels, int pixelBytes>
std::vector<uint8_t> EncodePng(const ImageBuffer& picture, ColourType type, int filter) {
    const size_t rowSize = size_t{1} * picture.width * pixelBytes;
    if (!IsPictureSize(picture.width, picture.height) ||
        picture.pixels.size() != rowSize * picture.height) {
        return {};
    }
    const auto known =
        filter >= 1 && filter <= 3 ? static_cast<PngFilter>(filter) : PngFilter::None;
    const size_t filteredSize = 1 + size_t{1} * picture.width * channels;
    std::vector<uint8_t> rows(filteredSize * picture.height);
    ParallelFor(picture.height, 64, [&](int begin, int end) {
        for (int y = begin; y < end; y++) {
            const uint8_t* row = &picture.pixels[y * rowSize];
            FilterRow<channels, pixelBytes>(known, row, y > 0 ? row - rowSize : nullptr,
                                            picture.width, &rows[y * filteredSize]);
        }
    });

    std::vector<uint8_t> png(signature.begin(), signature.end());
    size_t chunk = BeginChunk(png, "IHDR");
    png.resize(chunk + headerSize);
    SetBigEndian(&png[chunk], static_cast<uint32_t>(picture.width));
    SetBigEndian(&png[chunk + 4], static_cast<uint32_t>(picture.height));
    png[chunk + 8] = 8; // bits of a sample
    png[chunk + 9] = static_cast<uint8_t>(type);
    EndChunk(png, chunk);
    chunk = BeginChunk(png, "IDAT");
    png.insert(png.end(), {0x78, 0x01}); // zlib's header
    AppendPacked(png, rows, PackEffort::Fast);
    EndChunk(png, chunk);
    EndChunk(png, BeginChunk(png, "IEND"));
    return png;
}

bool SavePng(std::string_view path, const std::vector<uint8_t>& png) {
    return !png.empty() && SaveWholeFile(path, png);
}

} // namespace

bool LoadPngFile(std::string_view path, ImageBuffer& picture, int mode) {
    const std::optional<std::vector<uint8_t>> bytes = ReadWholeFile(path);
    return bytes && LoadPngFileBytes(*bytes, picture, mode);
}

bool LoadPngFileBytes(std::span<const uint8_t> bytes, ImageBuffer& picture, int mode) {
    return DecodePng(bytes, picture, mode, 255, true);
}

bool LoadPngMemory(std::span<const uint8_t> bytes, ImageBuffer& picture, int mode, uint8_t alpha) {
    return DecodePng(bytes, picture, mode, alpha, false);
}

bool DecodePngNumbers(std::span<const uint8_t> bytes, GreyNumbers& picture) {
    constexpr int numberBytes = 2;
    PngFile file;
    std::vector<uint8_t> unpacked;
    GreyNumbers decoded;
    if (!ParseFile(bytes, file) || file.colourType != ColourType::Grey || file.depth != 16 ||
        file.interlaced || !UnpackRows(file, 0, unpacked) ||
        !CreateGreyNumbers(decoded, file.width, file.height)) {
        return false;
    }
    const size_t rowSize = RowSize(file, file.width);
    const std::vector<uint8_t> zeros(rowSize);
    const uint8_t* above = zeros.data();
    uint8_t* row = unpacked.data();
    for (size_t i = 0; i < decoded.numbers.size();) {
        const auto filter = static_cast<PngFilter>(*row++);
        UndoPngFilter(filter, {row, rowSize}, above, numberBytes);
        for (int x = 0; x < file.width; x++) {
            decoded.numbers[i++] = static_cast<float>(SampleAt(row, x, file.depth));
        }
        above = row;
        row += rowSize;
    }
    decoded.mayBeShades = true;
    picture = std::move(decoded);
    return true;
}

std::vector<uint8_t> EncodePngRgb(const ImageBuffer& picture, int filter) {
    if (picture.grey) {
        ImageBuffer expanded = picture;
        ExpandGreyImage(expanded);
        return EncodePng<3, 4>(expanded, ColourType::Rgb, filter);
    }
    return EncodePng<3, 4>(picture, ColourType::Rgb, filter);
}

std::vector<uint8_t> EncodePngRgba(const ImageBuffer& picture, int filter) {
    return EncodePng<4, 4>(picture, ColourType::Rgba, filter);
}

std::vector<uint8_t> EncodePngGrey(const ImageBuffer& picture) {
    return EncodePng<1, 1>(picture, ColourType::Grey, 0);
}

bool SavePngRgb(std::string_view path, const ImageBuffer& picture, int filter) {
    return SavePng(path, EncodePngRgb(picture, filter));
}

bool SavePngRgba(std::string_view path, const ImageBuffer& picture, int filter) {
    if (picture.hasAlpha) {
        return SavePng(path, EncodePngRgba(picture, 0));
    }
    return picture.grey ? SavePng(path, EncodePngGrey(picture)) : SavePngRgb(path, picture, filter);
}
