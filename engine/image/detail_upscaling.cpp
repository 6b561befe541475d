// UpscaleWithDetail2x: at each pixel of the picture, a square of the picture four times as large is
// replaced by the blend of two stroke patterns that looks most like it.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "engine/image/picture_shapes.h"
#include "engine/image/texel_filters.h"
#include "platform/basics/convert.h"

namespace {

constexpr int patternSide = 9, patternCells = patternSide * patternSide, patternCount = 25;
constexpr int blendCount = patternCount * (patternCount + 1) / 2;
using Cells = std::array<int16_t, patternCells>;

// ---- The patterns: a thin dark line with a bright border. Each line runs through three points of
// the square, in steps of half its side from the middle.

struct Stroke {
    std::array<float, 2> from, through, to;
    int left, right; // what the borders add
};

constexpr std::array<Stroke, patternCount> strokes = {{
    {{-1, 0}, {0, 0}, {1, 0}, 104, 96},
    {{-1, -1}, {0, 0}, {1, 1}, 108, 100},
    {{0, -1}, {0, 0}, {0, 1}, 104, 96},
    {{-1, 0}, {0, 0}, {1, 0}, -104, 96},
    {{0, -1}, {0, 0}, {0, 1}, 104, -96},
    {{-1, -0.5f}, {0, 0}, {1, 0.5f}, 100, 90},
    {{-1, 0.5f}, {0, 0}, {1, -0.5f}, 100, 90},
    {{-1, -0.9f}, {0.9f, -0.9f}, {0.9f, 1}, 96, 88},
    {{-0.5f, -1}, {0, 0}, {0.5f, 1}, 100, 90},
    {{-0.9f, -1}, {-0.9f, 0.9f}, {1, 0.9f}, 96, 88},
    {{-0.5f, -1}, {-0.5f, 0}, {-0.5f, 1}, 110, 110},
    {{0.5f, -1}, {0, 0}, {-0.5f, 1}, 100, 90},
    {{-1, -1}, {0.4f, -0.4f}, {1, 1}, 100, 92},
    {{-1, -1}, {-0.4f, 0.4f}, {1, 1}, 100, 92},
    {{-1, 1}, {-0.4f, -0.4f}, {1, -1}, 100, 92},
    {{-1, 1}, {0.4f, 0.4f}, {1, -1}, 100, 92},
    {{-1, 0}, {0, 0.6f}, {1, 0}, 96, 90},
    {{-1, 0}, {0, -0.6f}, {1, 0}, 96, 90},
    {{0, -1}, {0.6f, 0}, {0, 1}, 96, 90},
    {{0, -1}, {-0.6f, 0}, {0, 1}, 96, 90},
    {{-1, -1}, {0, 0}, {1, 1}, -108, 100},
    {{-1, 0.5f}, {0, 0.5f}, {1, 0.5f}, -110, -110},
    {{-1, 1}, {0, 0}, {1, -1}, 108, 100},
    {{-1, 1}, {0, 0}, {1, -1}, 108, -100},
    {{-1, -0.5f}, {0, -0.5f}, {1, -0.5f}, -110, -110},
}};

Cells DrawStroke(const Stroke& stroke) {
    constexpr float half = (patternSide - 1) / 2.0f, borderReach = 1.5f;
    Cells cells = {};
    for (int row = 0; row < patternSide; row++) {
        for (int column = 0; column < patternSide; column++) {
            const float x = static_cast<float>(column) - half, y = static_cast<float>(row) - half;
            float nearest = 1000, side = 0;
            for (const auto& [from, to] :
                 {std::pair(stroke.from, stroke.through), std::pair(stroke.through, stroke.to)}) {
                const float lineX = (to[0] - from[0]) * half, lineY = (to[1] - from[1]) * half;
                const float startX = x - from[0] * half, startY = y - from[1] * half;
                const float part =
                    std::clamp((startX * lineX + startY * lineY) / (lineX * lineX + lineY * lineY),
                               0.0f, 1.0f);
                const float distance = std::hypot(startX - part * lineX, startY - part * lineY);
                if (distance < nearest) {
                    nearest = distance;
                    side = lineX * startY - lineY * startX;
                }
            }
            const int value = nearest < 0.5f          ? -4
                              : nearest > borderReach ? 0
                              : side > 0              ? stroke.left
                                                      : stroke.right;
            cells[row * patternSide + column] = static_cast<int16_t>(value);
        }
    }
    return cells;
}

// What each pair of patterns adds to the mean.
const std::array<Cells, blendCount>& PatternBlends() {
    static const std::array<Cells, blendCount> blends = [] {
        std::array<Cells, patternCount> patterns;
        std::ranges::transform(strokes, patterns.begin(), DrawStroke);
        std::array<Cells, blendCount> result;
        int next = 0;
        for (int a = 0; a < patternCount; a++) {
            for (int b = a; b < patternCount; b++, next++) {
                for (int i = 0; i < patternCells; i++) {
                    result[next][i] =
                        static_cast<int16_t>((patterns[b][i] + 2 * patterns[a][i]) / 12);
                }
            }
        }
        return result;
    }();
    return blends;
}

// ---- Sizes

// Each new pixel lies on an old one or between neighbours; the picture repeats.
ImageBuffer EnlargeSmoothly(const ImageBuffer& picture) {
    const int width = picture.width, height = picture.height, channels = picture.grey ? 1 : 4;
    ImageBuffer result;
    if (!CreateImage(result, 2 * width, 2 * height, picture.grey)) {
        return result;
    }
    result.hasAlpha = picture.hasAlpha;
    ParallelFor(height, 16, [&](int begin, int end) {
        for (int y = begin; y < end; y++) {
            const size_t row = static_cast<size_t>(y) * width;
            const size_t below = static_cast<size_t>((y + 1) % height) * width;
            for (int x = 0; x < width; x++) {
                const int right = (x + 1) % width;
                for (int i = 0; i < channels; i++) {
                    const auto at = [&](size_t pixel) {
                        return static_cast<int>(picture.pixels[pixel * channels + i]);
                    };
                    const int own = at(row + x), beside = at(row + right), under = at(below + x);
                    const size_t target = (4 * row + 2 * x) * channels + i;
                    const size_t nextRow = target + size_t{2} * width * channels;
                    result.pixels[target] = static_cast<uint8_t>(own);
                    result.pixels[target + channels] = static_cast<uint8_t>((own + beside) >> 1);
                    result.pixels[nextRow] = static_cast<uint8_t>((own + under) >> 1);
                    result.pixels[nextRow + channels] =
                        static_cast<uint8_t>((own + beside + under + at(below + right)) >> 2);
                }
            }
        }
    });
    return result;
}

// Halves the picture; the upper left pixel of each square counts so often.
ImageBuffer HalvePicture(const ImageBuffer& picture, int firstWeight) {
    const int width = picture.width / 2, height = picture.height / 2;
    const int channels = picture.grey ? 1 : 4;
    ImageBuffer result;
    if (!CreateImage(result, width, height, picture.grey)) {
        return result;
    }
    result.hasAlpha = picture.hasAlpha;
    const size_t line = size_t{1} * picture.width * channels;
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width * channels; x++) {
            const size_t first = 2 * y * line + 2 * (x / channels * channels) + x % channels;
            const auto at = [&](size_t i) { return static_cast<int>(picture.pixels[first + i]); };
            result.pixels[static_cast<size_t>(y) * width * channels + x] = static_cast<uint8_t>(
                (firstWeight * at(0) + at(channels) + at(line) + at(line + channels)) /
                (firstWeight + 3));
        }
    }
    return result;
}

// ---- The strokes

using Window = std::array<int16_t, patternCells>;

int BestBlend(const Window& window, int mean, RandomGenerator& random) {
    const std::array<Cells, blendCount>& blends = PatternBlends();
    Window wanted;
    for (int i = 0; i < patternCells; i++) {
        wanted[i] = static_cast<int16_t>(window[i] - mean);
    }
    constexpr int randomPart = 50; // keeps flat areas from repeating one pattern
    int best = 0, lowestScore = 1000000;
    for (int blend = 0; blend < blendCount; blend++) {
        int16_t difference = 0; // 81 cells of up to 290: fits
        for (int i = 0; i < patternCells; i++) {
            difference = static_cast<int16_t>(
                difference + std::abs(static_cast<int16_t>(blends[blend][i] - wanted[i])));
        }
        const int score = difference + NextRandom(random) % randomPart;
        if (score < lowestScore) {
            lowestScore = score;
            best = blend;
        }
    }
    return best;
}

// Four times as large. Without pixels: cancelled.
ImageBuffer SynthesizeDetail(const ImageBuffer& grey, JobControl* control) {
    struct Choice {
        int blend = 0, mean = 0;
    };
    ImageBuffer smooth = EnlargeSmoothly(EnlargeSmoothly(grey));
    if (smooth.pixels.empty()) {
        return {};
    }
    const int width = smooth.width, height = smooth.height, reach = patternSide / 2;
    const auto at = [&](int x, int y) {
        return static_cast<size_t>((y + height) % height) * width + (x + width) % width;
    };
    std::vector<Choice> choices(static_cast<size_t>(grey.width) * grey.height);
    ParallelFor(grey.height, 1, [&](int begin, int end) {
        for (int row = begin; row < end && !IsCancelled(control); row++) {
            RandomGenerator random = {static_cast<uint32_t>(row) + 1}; // whichever thread it is
            for (int column = 0; column < grey.width; column++) {
                Window window;
                int sum = 0;
                for (int i = 0; i < patternCells; i++) {
                    window[i] = smooth.pixels[at(4 * column + i % patternSide - reach,
                                                 4 * row + i / patternSide - reach)];
                    sum += window[i];
                }
                const int mean = sum / patternCells;
                choices[static_cast<size_t>(row) * grey.width + column] = {
                    BestBlend(window, mean, random), mean};
            }
        }
    });
    if (IsCancelled(control)) {
        return {};
    }

    // Squares of five pixels that overlap at their border.
    std::vector<uint8_t> drawn = smooth.pixels;
    for (int row = 0; row < grey.height; row++) {
        for (int column = 0; column < grey.width; column++) {
            const Choice& choice = choices[static_cast<size_t>(row) * grey.width + column];
            for (int y = -2; y <= 2; y++) {
                for (int x = -2; x <= 2; x++) {
                    const int cell = (y + reach) * patternSide + x + reach;
                    const int value =
                        std::clamp(choice.mean + PatternBlends()[choice.blend][cell], 0, 255);
                    uint8_t& pixel = drawn[at(4 * column + x, 4 * row + y)];
                    const bool isBorder = std::max(std::abs(x), std::abs(y)) == 2;
                    pixel = static_cast<uint8_t>(isBorder ? (value + 2 * pixel) / 3 : value);
                }
            }
        }
    }
    for (size_t i = 0; i < drawn.size(); i++) {
        smooth.pixels[i] = static_cast<uint8_t>((8 * drawn[i] + 5 * smooth.pixels[i]) / 13);
    }
    return smooth;
}

} // namespace

ImageBuffer UpscaleWithDetail2x(const ImageBuffer& picture, JobControl* control) {
    if (picture.pixels.empty() ||
        2 * std::max(picture.width, picture.height) > maximumTextureSide) {
        return {};
    }
    if (picture.grey) {
        const ImageBuffer detail = SynthesizeDetail(picture, control);
        return detail.pixels.empty() ? ImageBuffer() : HalvePicture(detail, 1);
    }
    const ImageBuffer detail = SynthesizeDetail(HeightsOfTexture(picture), control);
    ImageBuffer result = EnlargeSmoothly(EnlargeSmoothly(picture));
    if (detail.pixels.empty() || result.pixels.empty()) {
        return {};
    }
    for (size_t i = 0; i < detail.pixels.size(); i++) {
        uint8_t* pixel = &result.pixels[4 * i];
        const int intensity = Intensity(pixel);
        for (int channel = 0; channel < 3 && intensity > 0; channel++) {
            pixel[channel] =
                static_cast<uint8_t>(std::min(detail.pixels[i] * pixel[channel] / intensity, 255));
        }
    }
    result = HalvePicture(result, 2);
    std::array<uint8_t, 256> darkened;
    for (int i = 0; i < 256; i++) {
        darkened[i] =
            static_cast<uint8_t>(TruncateToInt(std::pow(static_cast<float>(i) / 255, 1.2f) * 255));
    }
    for (size_t i = 0; i < result.pixels.size(); i++) {
        result.pixels[i] = i % 4 == 3 ? result.pixels[i] : darkened[result.pixels[i]];
    }
    return result;
}
