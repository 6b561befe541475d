#include "engine/image/texel_filters.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <complex>
#include <cstring>

#include "platform/basics/convert.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr int rowGrain = 32;
constexpr int colours = 3;

bool HasPixels(const ImageBuffer& picture, bool grey) {
    const size_t pixels = static_cast<size_t>(picture.width) * picture.height;
    return picture.grey == grey && pixels > 0 && picture.pixels.size() >= pixels * (grey ? 1 : 4);
}

uint8_t Byte(int value) {
    return static_cast<uint8_t>(std::clamp(value, 0, 255));
}

// change(pixel, index) for each pixel that takes part.
template <class Change>
void ForMaskedPixels(ImageBuffer& picture, PixelMask mask, const Change& change) {
    assert(mask.empty() || mask.size() == size_t{1} * picture.width * picture.height);
    const size_t size = picture.grey ? 1 : 4;
    const size_t width = static_cast<size_t>(picture.width);
    ParallelFor(picture.height, rowGrain,
                [&, mask, pixels = picture.pixels.data()](int begin, int end) {
                    for (size_t i = begin * width; i < end * width; i++) {
                        if (mask.empty() || mask[i] != 0) {
                            change(pixels + i * size, i);
                        }
                    }
                });
}

using ByteTable = std::array<uint8_t, 256>;

template <class Function>
ByteTable TableOf(const Function& function) {
    ByteTable table;
    for (int i = 0; i < 256; i++) {
        table[i] = Byte(function(i));
    }
    return table;
}

void MapColours(ImageBuffer& picture, const std::array<ByteTable, colours>& tables,
                PixelMask mask) {
    ForMaskedPixels(picture, mask, [&](uint8_t* pixel, size_t) {
        // Read and written as a whole: that is much quicker than byte by byte.
        std::array<uint8_t, 4> bytes;
        std::memcpy(bytes.data(), pixel, sizeof(bytes));
        for (int i = 0; i < colours; i++) {
            bytes[i] = tables[i][bytes[i]];
        }
        std::memcpy(pixel, bytes.data(), sizeof(bytes));
    });
}

void MapColours(ImageBuffer& picture, const ByteTable& table, PixelMask mask) {
    MapColours(picture, {table, table, table}, mask);
}

int Brightened(int value, float power) {
    return TruncateToInt(255 * std::pow(static_cast<float>(value) / 255, power));
}

void MixWithGrey(uint8_t* pixel, float own) {
    const int grey = Intensity(pixel);
    for (int i = 0; i < colours; i++) {
        pixel[i] = Byte(
            TruncateToInt(static_cast<float>(grey) + static_cast<float>(pixel[i] - grey) * own));
    }
}

void Saturate(ImageBuffer& picture, int channel, PixelMask mask) {
    ForMaskedPixels(picture, mask, [=](uint8_t* pixel, size_t) {
        pixel[channel] = Byte(pixel[channel] + Intensity(pixel) / 10);
    });
}

template <class AlphaOf>
void SetAlpha(ImageBuffer& picture, PixelMask mask, const AlphaOf& alphaOf) {
    ForMaskedPixels(picture, mask, [&](uint8_t* pixel, size_t) { pixel[3] = alphaOf(pixel); });
}

int SumOf(const uint8_t* pixel) {
    return pixel[0] + pixel[1] + pixel[2];
}

} // namespace

int Intensity(const uint8_t* rgba) {
    return (3 * rgba[0] + 6 * rgba[1] + rgba[2]) / 10;
}

// ---- Textures

void FilterTexels(ImageBuffer& picture, TexelFilter filter, PixelMask mask) {
    if (!HasPixels(picture, false)) {
        return;
    }
    const auto map = [&](const auto& function) { MapColours(picture, TableOf(function), mask); };
    const auto alpha = [&](const auto& function) { SetAlpha(picture, mask, function); };
    const auto mix = [&](float own) {
        ForMaskedPixels(picture, mask, [=](uint8_t* pixel, size_t) { MixWithGrey(pixel, own); });
    };
    switch (filter) {
        case TexelFilter::WhiteAlpha:
            return alpha([](const uint8_t* pixel) { return Byte(SumOf(pixel) >= 745 ? 0 : 255); });
        case TexelFilter::BlackAlpha:
            return alpha([](const uint8_t* pixel) { return Byte(SumOf(pixel) < 20 ? 0 : 255); });
        case TexelFilter::IntensityAlpha:
            return alpha([](const uint8_t* pixel) { return Byte(Intensity(pixel)); });
        case TexelFilter::ClearAlpha:
            return alpha([](const uint8_t*) { return uint8_t{255}; });
        case TexelFilter::FadeAlpha:
            return alpha([](const uint8_t* pixel) { return Byte(pixel[3] * 3 / 4); });
        case TexelFilter::Lighter:
            return map([](int value) { return Brightened(value, 0.625f); });
        case TexelFilter::LighterSoft:
            return map([](int value) { return Brightened(value, 0.7692308f); });
        case TexelFilter::Darker:
            return map([](int value) { return value * 7 / 10; });
        case TexelFilter::DarkerSoft:
            return map([](int value) { return value * 23 / 25; });
        case TexelFilter::LessSaturation:
            return mix(0.6f);
        case TexelFilter::MoreSaturation:
            return mix(1.5f);
        case TexelFilter::SaturateRed:
            return Saturate(picture, 0, mask);
        case TexelFilter::SaturateGreen:
            return Saturate(picture, 1, mask);
        case TexelFilter::SaturateBlue:
            return Saturate(picture, 2, mask);
        case TexelFilter::Polynomial:
            return map([](int value) { return ColourCurve(0.184f, -0.882f, 0.858f, 0, value); });
        case TexelFilter::Organic:
            return map([](int value) { return ColourCurve(-1.42f, -0.031f, 1.451f, 0, value); });
    }
}

void ShiftColours(ImageBuffer& picture, std::array<int, 3> shift, PixelMask mask) {
    if (!HasPixels(picture, false)) {
        return;
    }
    const auto table = [&](int i) { return TableOf([&](int value) { return value + shift[i]; }); };
    MapColours(picture, {table(0), table(1), table(2)}, mask);
}

bool ChangeContrast(ImageBuffer& picture, float factor, PixelMask mask) {
    if (!HasPixels(picture, false)) {
        return false;
    }
    std::array<int64_t, colours> sums = {};
    int64_t count = 0;
    const size_t pixels = static_cast<size_t>(picture.width) * picture.height;
    for (size_t i = 0; i < pixels; i++) {
        if (mask.empty() || mask[i] != 0) {
            count++;
            for (int channel = 0; channel < colours; channel++) {
                sums[channel] += picture.pixels[4 * i + channel];
            }
        }
    }
    if (count == 0) {
        return false;
    }
    const auto table = [&](int i) {
        const int mean = static_cast<int>(sums[i] / count);
        return TableOf([&](int value) {
            return TruncateToInt(static_cast<float>(mean) +
                                 static_cast<float>(value - mean) * factor);
        });
    };
    MapColours(picture, {table(0), table(1), table(2)}, mask);
    return true;
}

namespace {

// One row of a blurred picture, of the rows around it; each has `radius` pixels more on both sides.
// A pixel counts 12 times, those up to two steps away 4 times and all others once: the sum over the
// square, thrice that over the small diamond, and 8 times the pixel. So what a column adds depends
// on how far it is from the pixel. The loops run over short pieces of rows, which stay in the
// cache, and compilers make vectors of them.
template <int radius>
void BlurRow(const std::array<const uint8_t*, 2 * radius + 1>& rows, size_t rowBytes,
             uint8_t* result, const uint8_t* mask) {
    constexpr int diamondWeight = 3, diamondCells = 13, ownWeight = 8;
    constexpr int weights =
        (2 * radius + 1) * (2 * radius + 1) + diamondWeight * diamondCells + ownWeight;
    static_assert(weights * 255 < 65536);
    constexpr size_t pieceBytes = 1024, margin = size_t{4} * radius;
    using Sums = std::array<uint16_t, pieceBytes + 2 * margin>;
    Sums own, beside, second, further; // by the distance of the column
    std::array<uint8_t, pieceBytes> blurred;
    for (size_t start = 0; start < rowBytes; start += pieceBytes) {
        const size_t bytes = std::min(pieceBytes, rowBytes - start);
        for (size_t i = 0; i < bytes + 2 * margin; i++) {
            int all = 0;
            for (const uint8_t* row : rows) {
                all += row[start + i];
            }
            const int middle = rows[radius][start + i];
            const int three = middle + rows[radius - 1][start + i] + rows[radius + 1][start + i];
            const int five = three + rows[radius - 2][start + i] + rows[radius + 2][start + i];
            own[i] = static_cast<uint16_t>(all + diamondWeight * five + ownWeight * middle);
            beside[i] = static_cast<uint16_t>(all + diamondWeight * three);
            second[i] = static_cast<uint16_t>(all + diamondWeight * middle);
            further[i] = static_cast<uint16_t>(all);
        }
        for (size_t i = 0; i < bytes; i++) {
            const size_t j = i + margin;
            int sum = own[j] + beside[j - 4] + beside[j + 4] + second[j - 8] + second[j + 8];
            for (size_t step = 12; step <= margin; step += 4) {
                sum += further[j - step] + further[j + step];
            }
            blurred[i] = static_cast<uint8_t>(static_cast<uint16_t>(sum) / weights);
        }
        if (mask == nullptr) {
            std::copy_n(blurred.data(), bytes, result + start);
            continue;
        }
        for (size_t i = 0; i < bytes; i++) {
            result[start + i] = mask[(start + i) / 4] != 0 ? blurred[i] : result[start + i];
        }
    }
}

template <int radius>
void BlurWithRadius(ImageBuffer& picture, PixelMask mask) {
    constexpr int rowsAround = 2 * radius + 1, grain = 64;
    const int width = picture.width, height = picture.height;
    const size_t rowBytes = size_t{4} * width, margin = size_t{4} * radius;
    const size_t paddedBytes = rowBytes + 2 * margin;
    const auto rowAt = [&](int y) { return &picture.pixels[y * rowBytes]; };

    // The rows before and behind each range, as its neighbours change theirs. Beyond the picture
    // its border goes on.
    const int rangeCount = (height + grain - 1) / grain;
    std::vector<uint8_t> outside(rowBytes * 2 * radius * rangeCount);
    const auto outsideRow = [&](int begin, int i) {
        return &outside[(size_t{2} * radius * (begin / grain) + i) * rowBytes];
    };
    ParallelFor(height, grain, [&](int begin, int end) {
        for (int i = 0; i < radius; i++) {
            std::copy_n(rowAt(std::max(begin - radius + i, 0)), rowBytes, outsideRow(begin, i));
            std::copy_n(rowAt(std::min(end + i, height - 1)), rowBytes,
                        outsideRow(begin, radius + i));
        }
    });

    ParallelFor(height, grain, [&](int begin, int end) {
        // The last rows as they were, in turn, with the border going on at their ends.
        std::vector<uint8_t> padded(paddedBytes * rowsAround);
        const auto paddedRow = [&](int y) {
            return &padded[(y - begin + radius) % rowsAround * paddedBytes];
        };
        for (int next = begin - radius; next < end + radius; next++) {
            const uint8_t* row = next < begin ? outsideRow(begin, next - begin + radius)
                                 : next < end ? rowAt(next)
                                              : outsideRow(begin, next - end + radius);
            uint8_t* copy = paddedRow(next);
            std::copy_n(row, rowBytes, copy + margin);
            for (size_t i = 0; i < margin; i++) {
                copy[i] = row[i % 4];
                copy[margin + rowBytes + i] = row[rowBytes - 4 + i % 4];
            }
            const int y = next - radius;
            if (y >= begin) {
                std::array<const uint8_t*, rowsAround> rows;
                for (int i = 0; i < rowsAround; i++) {
                    rows[i] = paddedRow(y - radius + i);
                }
                BlurRow<radius>(rows, rowBytes, rowAt(y),
                                mask.empty() ? nullptr : &mask[size_t{1} * y * width]);
            }
        }
    });
}

} // namespace

void BlurTexels(ImageBuffer& picture, int radius, PixelMask mask) {
    assert(radius == 2 || radius == 4);
    if (HasPixels(picture, false)) {
        (radius <= 2 ? BlurWithRadius<2> : BlurWithRadius<4>)(picture, mask);
    }
}

void GrowOutline(ImageBuffer& picture, PixelMask mask) {
    if (!HasPixels(picture, false)) {
        return;
    }
    constexpr int transparentBelow = 16, opaqueAbove = 180;
    const std::vector<uint8_t> source = picture.pixels;
    const int width = picture.width, height = picture.height;
    ForMaskedPixels(picture, mask, [&](uint8_t* pixel, size_t index) {
        const int x = static_cast<int>(index % width), y = static_cast<int>(index / width);
        if (x == 0 || y == 0 || x == width - 1 || y == height - 1 ||
            source[4 * index + 3] >= transparentBelow) {
            return;
        }
        for (const size_t neighbour : {index + 1, index - 1, index + width, index - width}) {
            if (source[4 * neighbour + 3] > opaqueAbove) {
                std::copy_n(&source[4 * neighbour], 4, pixel);
            }
        }
    });
}

// From the top to the bottom in place, so each pixel sees what became of those before it.
void ExtendAlpha(ImageBuffer& picture) {
    if (!HasPixels(picture, false)) {
        return;
    }
    constexpr int weights = 11, threshold = 64; // the pixel itself counts three times
    const int width = picture.width, height = picture.height;
    std::vector<uint8_t>& pixels = picture.pixels;
    for (int y = 0; y < height; y++) {
        const std::array<size_t, 3> rows = {static_cast<size_t>((y + height - 1) % height) * width,
                                            static_cast<size_t>(y) * width,
                                            static_cast<size_t>((y + 1) % height) * width};
        for (int x = 0; x < width; x++) {
            const std::array<int, 3> columns = {x > 0 ? x - 1 : width - 1, x,
                                                x + 1 < width ? x + 1 : 0};
            uint8_t& own = pixels[4 * (rows[1] + x) + 3];
            int sum = 2 * own;
            for (const size_t row : rows) {
                for (const int column : columns) {
                    sum += pixels[4 * (row + column) + 3];
                }
            }
            const int mean = sum / weights;
            own = mean < threshold
                      ? uint8_t{0}
                      : static_cast<uint8_t>((mean - threshold) * 255 / (255 - threshold));
        }
    }
}

void TintColours(ImageBuffer& picture, std::array<float, 3> factor, std::array<float, 3> floor) {
    if (!HasPixels(picture, false)) {
        return;
    }
    const auto table = [&](int i) {
        return TableOf([&](int value) {
            return TruncateToRange(std::max(static_cast<float>(value) * factor[i], floor[i]), 0,
                                   255);
        });
    };
    MapColours(picture, {table(0), table(1), table(2)}, {});
}

int ColourCurve(float a, float b, float c, float d, int value) {
    const float x = static_cast<float>(value) / 255;
    const float y = (((x + a) * x + b) * x + c) * x + d;
    return TruncateToInt(std::clamp(y, 0.0f, 1.0f) * 255);
}

// ---- Heights

void ChangeHeights(ImageBuffer& heights, const std::function<int(int)>& change, PixelMask mask) {
    if (HasPixels(heights, true)) {
        const ByteTable table = TableOf(change);
        ForMaskedPixels(heights, mask, [&](uint8_t* height, size_t) { *height = table[*height]; });
    }
}

void RoughenHeights(ImageBuffer& heights, int amount, PixelMask mask, RandomGenerator& random) {
    for (size_t i = 0; i < heights.pixels.size() && amount > 0; i++) {
        if (mask.empty() || mask[i] != 0) {
            heights.pixels[i] = Byte(heights.pixels[i] - NextRandom(random) % amount);
        }
    }
}

void RoughenSlopes(ImageBuffer& heights, PixelMask mask, RandomGenerator& random) {
    if (!HasPixels(heights, true)) {
        return;
    }
    const std::vector<uint8_t> source = heights.pixels;
    const int width = heights.width, height = heights.height;
    for (int y = 0; y < height; y++) {
        const size_t row = static_cast<size_t>(y) * width;
        const size_t below = static_cast<size_t>((y + 1) % height) * width;
        for (int x = 0; x < width; x++) {
            if (!mask.empty() && mask[row + x] == 0) {
                continue;
            }
            const int own = source[row + x];
            const int right = own - source[row + (x + 1) % width];
            const int down = own - source[below + x];
            const int amount = TruncateToInt(1 + std::sqrt(right * right + down * down) / 2);
            heights.pixels[row + x] = Byte(own - NextRandom(random) % amount);
        }
    }
}

void SmoothHeights(ImageBuffer& heights, bool isLarge) {
    if (!HasPixels(heights, true)) {
        return;
    }
    static constexpr std::array<int, 9> small = {1, 2, 1, 2, 8, 2, 1, 2, 1};
    static constexpr std::array<int, 49> large = {1, 1, 2, 2, 2, 1, 1, 1, 2, 3, 4, 3, 2, 1, 2, 3, 5,
                                                  8, 5, 3, 2, 2, 4, 8, 9, 8, 4, 2, 2, 3, 5, 8, 5, 3,
                                                  2, 1, 2, 3, 4, 3, 2, 1, 1, 1, 2, 2, 2, 1, 1};
    const int reach = isLarge ? 3 : 1;
    const int* kernel = isLarge ? large.data() : small.data();
    const std::vector<uint8_t> source = heights.pixels;
    const int width = heights.width, height = heights.height;
    ParallelFor(height, rowGrain, [&](int begin, int end) {
        for (int y = begin; y < end; y++) {
            for (int x = 0; x < width; x++) {
                int sum = 0, weights = 0;
                for (int i = std::max(-reach, -y); i <= std::min(reach, height - 1 - y); i++) {
                    for (int j = std::max(-reach, -x); j <= std::min(reach, width - 1 - x); j++) {
                        const int weight = kernel[(i + reach) * (2 * reach + 1) + j + reach];
                        sum += weight * source[static_cast<size_t>(y + i) * width + x + j];
                        weights += weight;
                    }
                }
                heights.pixels[static_cast<size_t>(y) * width + x] =
                    static_cast<uint8_t>(sum / weights);
            }
        }
    });
}

ImageBuffer HeightsOfTexture(const ImageBuffer& picture, int divisor, int base) {
    assert(divisor > 0);
    ImageBuffer heights;
    if (HasPixels(picture, false) && CreateImage(heights, picture.width, picture.height, true)) {
        ForMaskedPixels(heights, {}, [&](uint8_t* height, size_t i) {
            const uint8_t* pixel = &picture.pixels[4 * i];
            *height = Byte((3 * pixel[0] + 6 * pixel[1] + pixel[2]) / (10 * divisor) + base);
        });
    }
    return heights;
}

namespace {

using Complex = std::complex<float>;

// In place; the length is a power of two.
void Transform(Complex* values, int length, bool isInverse) {
    for (int i = 1, j = 0; i < length; i++) {
        int bit = length >> 1;
        for (; (j & bit) != 0; bit >>= 1) {
            j ^= bit;
        }
        j ^= bit;
        if (i < j) {
            std::swap(values[i], values[j]);
        }
    }
    std::vector<Complex> turns(length / 2);
    for (int i = 0; i < length / 2; i++) {
        const double angle = (isInverse ? 2 : -2) * 3.14159265358979 * i / length;
        turns[i] = {static_cast<float>(std::cos(angle)), static_cast<float>(std::sin(angle))};
    }
    for (int size = 2; size <= length; size *= 2) {
        const int half = size / 2, step = length / size;
        for (int start = 0; start < length; start += size) {
            for (int i = 0; i < half; i++) {
                const Complex& turn = turns[static_cast<size_t>(i) * step];
                const Complex b = values[start + i + half];
                const Complex odd = {b.real() * turn.real() - b.imag() * turn.imag(),
                                     b.real() * turn.imag() + b.imag() * turn.real()};
                values[start + i + half] = values[start + i] - odd;
                values[start + i] += odd;
            }
        }
    }
}

struct Field {
    int width = 0, height = 0; // powers of two
    std::vector<Complex> cells;
};

void Transform(Field& field, bool isInverse) {
    ParallelFor(field.height, 8, [&](int begin, int end) {
        for (int y = begin; y < end; y++) {
            Transform(&field.cells[static_cast<size_t>(y) * field.width], field.width, isInverse);
        }
    });
    ParallelFor(field.width, 8, [&](int begin, int end) {
        std::vector<Complex> column(field.height);
        for (int x = begin; x < end; x++) {
            for (int y = 0; y < field.height; y++) {
                column[y] = field.cells[static_cast<size_t>(y) * field.width + x];
            }
            Transform(column.data(), field.height, isInverse);
            for (int y = 0; y < field.height; y++) {
                field.cells[static_cast<size_t>(y) * field.width + x] = column[y];
            }
        }
    });
}

int PowerOfTwoFrom(int size) {
    int power = 1;
    while (power < size) {
        power *= 2;
    }
    return power;
}

} // namespace

// The mean of the alpha around each pixel, weighted by distance. Both sums, of the alpha and of the
// weights inside the picture, are the two parts of one complex convolution.
ImageBuffer GlowHeights(const ImageBuffer& picture) {
    ImageBuffer heights;
    if (!HasPixels(picture, false) || !CreateImage(heights, picture.width, picture.height, true)) {
        return heights;
    }
    constexpr int maximumRadius = 64, partOfSide = 12;
    const int width = picture.width, height = picture.height;
    const int radius =
        std::min(TruncateToInt(std::hypot(width / partOfSide, height / partOfSide)), maximumRadius);
    if (radius == 0) {
        return heights;
    }
    Field alpha = {PowerOfTwoFrom(width + radius), PowerOfTwoFrom(height + radius), {}};
    alpha.cells.resize(static_cast<size_t>(alpha.width) * alpha.height);
    Field kernel = alpha;
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            const size_t pixel = static_cast<size_t>(y) * width + x;
            alpha.cells[static_cast<size_t>(y) * alpha.width + x] = {
                static_cast<float>(picture.pixels[4 * pixel + 3]) / 255, 1};
        }
    }
    for (int y = -radius; y <= radius; y++) {
        for (int x = -radius; x <= radius; x++) {
            const double distance = std::min(std::hypot(x, y) / radius, 1.0);
            const size_t row = y < 0 ? y + kernel.height : y, column = x < 0 ? x + kernel.width : x;
            kernel.cells[row * kernel.width + column] =
                static_cast<float>(std::pow(1 - distance, 0.3));
        }
    }
    Transform(alpha, false);
    Transform(kernel, false);
    for (size_t i = 0; i < alpha.cells.size(); i++) {
        alpha.cells[i] *= kernel.cells[i];
    }
    Transform(alpha, true);

    ForMaskedPixels(heights, {}, [&](uint8_t* result, size_t i) {
        const Complex sums = alpha.cells[i / width * alpha.width + i % width];
        // The small part keeps rounding from lowering a whole number.
        const int glow = TruncateToInt(255 * sums.real() / sums.imag() + 0.01f);
        const int grey = Intensity(&picture.pixels[4 * i]);
        *result = Byte(glow > 2 ? TruncateToInt(static_cast<float>(glow) *
                                                (1 + static_cast<float>(grey - 127) / 127))
                                : glow);
    });
    return heights;
}
