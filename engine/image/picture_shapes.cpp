#include "engine/image/picture_shapes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>

#include "platform/basics/convert.h"

namespace {

constexpr int rowGrain = 32;

int ChannelsOf(const ImageBuffer& picture) {
    return picture.grey ? 1 : 4;
}

// A picture of this size whose pixel (x, y) is that of the old one at place(x, y).
template <class Place>
bool TakePixels(ImageBuffer& picture, int width, int height, const Place& place) {
    ImageBuffer result;
    if (picture.pixels.empty() || !CreateImage(result, width, height, picture.grey)) {
        return false;
    }
    result.hasAlpha = picture.hasAlpha;
    const int channels = ChannelsOf(picture);
    ParallelFor(height, rowGrain, [&](int begin, int end) {
        for (int y = begin; y < end; y++) {
            uint8_t* target = &result.pixels[static_cast<size_t>(y) * width * channels];
            for (int x = 0; x < width; x++) {
                const auto [column, row] = place(x, y);
                const size_t pixel = static_cast<size_t>(row) * picture.width + column;
                std::copy_n(&picture.pixels[pixel * channels], channels, target + x * channels);
            }
        }
    });
    picture = std::move(result);
    return true;
}

using Place = std::pair<int, int>; // column and row

// The pixels that a new one is the mean of: its place and the next one. A side that keeps its
// length isn't blurred.
std::vector<std::pair<int, int>> PairsAlong(int size, int newSize, bool isHalving) {
    std::vector<std::pair<int, int>> pairs(newSize);
    for (int i = 0; i < newSize; i++) {
        const int place = size == newSize ? i
                          : isHalving     ? 2 * i
                          : newSize > 1 ? static_cast<int>(int64_t{i} * (size - 1) / (newSize - 1))
                                        : 0;
        pairs[i] = {place, size == newSize ? place : std::min(place + 1, size - 1)};
    }
    return pairs;
}

uint8_t MeanOf(uint8_t a, uint8_t b, uint8_t c, uint8_t d) {
    return static_cast<uint8_t>((a + b + c + d) >> 2);
}

// Of RGBA pixels: the sums of every second byte have room in 16 bits.
uint32_t MeanOf(uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
    constexpr uint32_t mask = 0x00ff00ff;
    const uint32_t even = (a & mask) + (b & mask) + (c & mask) + (d & mask);
    const uint32_t odd = (a >> 8 & mask) + (b >> 8 & mask) + (c >> 8 & mask) + (d >> 8 & mask);
    return (even >> 2 & mask) | (odd >> 2 & mask) << 8;
}

// A pixel is a byte of a grey picture, or the four of another.
template <class Pixel>
void BlendSquares(const ImageBuffer& picture, ImageBuffer& result, bool isHalving) {
    const auto columns = PairsAlong(picture.width, result.width, isHalving);
    const auto rows = PairsAlong(picture.height, result.height, isHalving);
    // The compiler vectorises the columns that lie side by side: all but the last when a picture
    // becomes half as wide.
    int sideBySide = 0;
    while (sideBySide < result.width &&
           columns[sideBySide] == std::pair(2 * sideBySide, 2 * sideBySide + 1)) {
        sideBySide++;
    }
    const auto rowAt = [&](int y) {
        return &picture.pixels[size_t{1} * y * picture.width * sizeof(Pixel)];
    };
    ParallelFor(result.height, rowGrain, [&](int begin, int end) {
        for (int y = begin; y < end; y++) {
            const uint8_t *upper = rowAt(rows[y].first), *lower = rowAt(rows[y].second);
            uint8_t* target = &result.pixels[size_t{1} * y * result.width * sizeof(Pixel)];
            const auto blend = [=](int x, int left, int right) {
                std::array<Pixel, 4> pixels;
                std::memcpy(&pixels[0], upper + left * sizeof(Pixel), sizeof(Pixel));
                std::memcpy(&pixels[1], upper + right * sizeof(Pixel), sizeof(Pixel));
                std::memcpy(&pixels[2], lower + left * sizeof(Pixel), sizeof(Pixel));
                std::memcpy(&pixels[3], lower + right * sizeof(Pixel), sizeof(Pixel));
                const Pixel mean = MeanOf(pixels[0], pixels[1], pixels[2], pixels[3]);
                std::memcpy(target + x * sizeof(Pixel), &mean, sizeof(Pixel));
            };
            for (int x = 0; x < sideBySide; x++) {
                blend(x, 2 * x, 2 * x + 1);
            }
            for (int x = sideBySide; x < result.width; x++) {
                blend(x, columns[x].first, columns[x].second);
            }
        }
    });
}

// Each new pixel is the mean of the four old ones around its place. Halving takes them in pairs;
// else the first and last pixels keep their places. False: there is no memory.
bool Resample(ImageBuffer& picture, int width, int height, bool isHalving) {
    ImageBuffer result;
    if (!CreateImage(result, width, height, picture.grey)) {
        return false;
    }
    result.hasAlpha = picture.hasAlpha;
    (picture.grey ? BlendSquares<uint8_t> : BlendSquares<uint32_t>)(picture, result, isHalving);
    picture = std::move(result);
    return true;
}

} // namespace

void FlipPicture(ImageBuffer& picture, bool isVertical) {
    const int width = picture.width, height = picture.height;
    TakePixels(picture, width, height, [&](int x, int y) {
        return isVertical ? Place(x, height - 1 - y) : Place(width - 1 - x, y);
    });
}

void RotatePicture(ImageBuffer& picture) {
    const int height = picture.height;
    TakePixels(picture, height, picture.width,
               [&](int x, int y) { return Place(y, height - 1 - x); });
}

void TurnUpright(ImageBuffer& picture, uint32_t orientation) {
    const auto isOneOf = [&](std::initializer_list<uint32_t> orientations) {
        return std::ranges::count(orientations, orientation) > 0;
    };
    if (isOneOf({5, 6, 7, 8})) {
        RotatePicture(picture);
    }
    if (isOneOf({2, 3, 5, 8})) {
        FlipPicture(picture, false);
    }
    if (isOneOf({3, 4, 7, 8})) {
        FlipPicture(picture, true);
    }
}

ShownPart PartInPicture(float viewWidth, float viewHeight, int width, int height) {
    const float across = viewHeight * static_cast<float>(width);
    const float down = viewWidth * static_cast<float>(height);
    return {std::min(across / down, 1.0f), std::min(down / across, 1.0f)};
}

bool ShrinkPicture(ImageBuffer& picture, int width, int height) {
    width = std::clamp(width, 1, std::max(picture.width, 1));
    height = std::clamp(height, 1, std::max(picture.height, 1));
    if (picture.pixels.empty()) {
        return true;
    }
    // In halves as long as pixels would be left out.
    while (picture.width > 2 * width || picture.height > 2 * height) {
        const auto halfOf = [](int side, int wanted) {
            return side > 2 * wanted ? (side + 1) / 2 : side;
        };
        if (!Resample(picture, halfOf(picture.width, width), halfOf(picture.height, height),
                      true)) {
            return false;
        }
    }
    return (picture.width == width && picture.height == height) ||
           Resample(picture, width, height, false);
}

bool TilePicture(ImageBuffer& picture, bool isMirrored) {
    const int width = picture.width, height = picture.height;
    if (2 * std::max(width, height) > maximumTextureSide) {
        return false;
    }
    const auto within = [&](int i, int size) {
        return i < size ? i : isMirrored ? 2 * size - 1 - i : i - size;
    };
    return TakePixels(picture, 2 * width, 2 * height,
                      [&](int x, int y) { return Place(within(x, width), within(y, height)); });
}

void MakePictureSeamless(ImageBuffer& picture) {
    if (picture.pixels.empty()) {
        return;
    }
    const int width = picture.width, height = picture.height, channels = ChannelsOf(picture);
    // Wide pictures have a larger band, up to half of them.
    const float part = width < 4000 ? 1 / (6 - static_cast<float>(width) * 0.001f) : 0.5f;
    const int rows = TruncateToInt(static_cast<float>(height) * part);
    const int columns = TruncateToInt(static_cast<float>(width) * part);
    const auto weightOf = [](int i, int band) {
        return band == 1 ? 255 : (band - 1 - i) * 255 / (band - 1);
    };
    const auto blend = [&](size_t pixel, size_t opposite, int weight) {
        for (int i = 0; i < channels; i++) {
            uint8_t& own = picture.pixels[pixel * channels + i];
            own = static_cast<uint8_t>(own + (picture.pixels[opposite * channels + i] - own) *
                                                 weight / 255);
        }
    };
    // The opposite halves stay as they are, so both steps can work in place.
    ParallelFor(rows, rowGrain, [&](int begin, int end) {
        for (int y = begin; y < end; y++) {
            const size_t row = size_t{1} * y * width;
            const size_t opposite = size_t{1} * (height - 1 - y) * width;
            for (int x = 0; x < width; x++) {
                blend(row + x, opposite + x, weightOf(y, rows));
            }
        }
    });
    // After the rows, so that the first one goes on being the last one in the corner, too. Twice,
    // which keeps the opposite edge for longer.
    ParallelFor(height, rowGrain, [&](int begin, int end) {
        for (int y = begin; y < end; y++) {
            const size_t row = size_t{1} * y * width;
            for (int x = 0; x < columns; x++) {
                for (int i = 0; i < 2; i++) {
                    blend(row + x, row + width - 1 - x, weightOf(x, columns));
                }
            }
        }
    });
}

uint32_t SampledColour(const ImageBuffer& picture) {
    const int width = picture.width, height = picture.height;
    const std::pair<int, int> samples[] = {{width / 2, height / 2},
                                           {3 * width / 4, height / 2},
                                           {width / 2, 3 * height / 4},
                                           {width / 4, height / 2},
                                           {width / 2, height / 4}};
    uint32_t colour = 0;
    for (int channel = 0; channel < 4; channel++) {
        uint32_t sum = 0;
        for (const auto& [x, y] : samples) {
            sum += picture.pixels[(size_t{1} * y * width + x) * 4 + channel];
        }
        colour |= sum / 5 << (8 * channel);
    }
    return colour;
}
