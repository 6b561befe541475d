// UpscalePicture2x. The letters name pixels as the published description of the filters does:
//
//       b c
//     e f g h
//     i j k l
//       n o

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "engine/image/picture_shapes.h"

namespace {

constexpr int rowGrain = 16;
constexpr float unit = 1.0f / 255;

struct Pixel {
    std::array<float, 4> channels = {};
    float luma = 0;
};

using PixelRow = std::vector<Pixel>;

int Wrapped(int i, int size) {
    return ((i % size) + size) % size;
}

Pixel PixelAt(const ImageBuffer& picture, int x, int y) {
    const size_t pixel = static_cast<size_t>(y) * picture.width + x;
    Pixel result;
    for (int i = 0; i < 4; i++) {
        result.channels[i] =
            static_cast<float>(picture.pixels[picture.grey ? pixel : 4 * pixel + i]) * unit;
    }
    return result;
}

void Store(ImageBuffer& picture, int x, int y, const Pixel& value) {
    const size_t pixel = static_cast<size_t>(y) * picture.width + x;
    for (int i = 0; i < (picture.grey ? 1 : 4); i++) {
        // The small part keeps a byte that went through a fraction what it was.
        picture.pixels[picture.grey ? pixel : 4 * pixel + i] =
            static_cast<uint8_t>(std::clamp(value.channels[i], 0.0f, 1.0f) * 255 + 0.001f);
    }
}

float Luma(const Pixel& pixel) {
    return pixel.channels[2] * 0.5f + (pixel.channels[0] * 0.5f + pixel.channels[1]);
}

// The row as numbers, with the pixels that lie beyond its ends: one before it and two behind.
void ReadRow(const ImageBuffer& picture, int y, PixelRow& row) {
    const int width = picture.width, wrappedY = Wrapped(y, picture.height);
    row.resize(width + 3);
    for (int x = 0; x < width; x++) {
        row[x + 1] = PixelAt(picture, x, wrappedY);
        row[x + 1].luma = Luma(row[x + 1]);
    }
    row[0] = row[width];
    row[width + 1] = row[1];
    row[width + 2] = row[1 + Wrapped(1, width)];
}

// What a pixel and its neighbours on one axis say of the edge that runs there.
struct Edge {
    float rise = 0, share = 0;
};

Edge EdgeOf(float before, float own, float after) {
    const float steepest = std::max(std::abs(after - own), std::abs(own - before));
    const float rise = after - before;
    const float share = steepest > 0 ? std::min(std::abs(rise) / steepest, 1.0f) : 0;
    return {.rise = rise, .share = share * share};
}

struct PixelEdges {
    Edge x, y;
};

// Of all pixels of the row but the last one behind it.
void FindEdges(const PixelRow& above, const PixelRow& row, const PixelRow& below,
               std::vector<PixelEdges>& edges) {
    const int count = static_cast<int>(row.size()) - 1;
    edges.resize(count);
    for (int i = 0; i < count; i++) {
        // The pixel two before the row is the last but one of its own.
        const float before = row[i > 0 ? i - 1 : count - 3].luma;
        edges[i] = {.x = EdgeOf(before, row[i].luma, row[i + 1].luma),
                    .y = EdgeOf(above[i].luma, row[i].luma, below[i].luma)};
    }
}

constexpr std::array<std::array<int, 2>, 12> taps = {{{0, -1},
                                                      {1, -1},
                                                      {-1, 1},
                                                      {0, 1},
                                                      {0, 0},
                                                      {-1, 0},
                                                      {1, 1},
                                                      {2, 1},
                                                      {2, 0},
                                                      {1, 0},
                                                      {1, 2},
                                                      {0, 2}}};
constexpr std::array<float, taps.size()> tapX = {0, 1, -1, 0, 0, -1, 1, 2, 2, 1, 1, 0};
constexpr std::array<float, taps.size()> tapY = {-1, -1, 1, 1, 0, 0, 1, 1, 0, 0, 2, 2};
enum Tap { B, C, I, J, F, E, K, L, H, G, O, N };

// The pixel at this part of the way from f to g and from f to j. The edges are those of f and g,
// and of j and k.
Pixel SharpenedBetween(const std::array<const Pixel*, taps.size()>& pixels,
                       const PixelEdges* upperEdges, const PixelEdges* lowerEdges, float partX,
                       float partY) {
    float directionX = 0, directionY = 0, length = 0;
    const auto addEdges = [&](const PixelEdges& edges, float weight) {
        directionX += edges.x.rise * weight;
        length += edges.x.share * weight;
        directionY += edges.y.rise * weight;
        length += edges.y.share * weight;
    };
    addEdges(upperEdges[0], (1 - partX) * (1 - partY));
    addEdges(upperEdges[1], partX * (1 - partY));
    addEdges(lowerEdges[0], (1 - partX) * partY);
    addEdges(lowerEdges[1], partX * partY);

    const float squared = directionX * directionX + directionY * directionY;
    if (squared < 1.0f / 32768) {
        directionX = 1;
        directionY = 0;
    } else {
        directionX /= std::sqrt(squared);
        directionY /= std::sqrt(squared);
    }
    length = length * 0.5f * (length * 0.5f);
    const float stretch = 1 / std::max(std::abs(directionX), std::abs(directionY));
    const float lengthX = 1 + (stretch - 1) * length, lengthY = 1 - 0.5f * length;
    const float lobe = 0.5f - 0.29f * length, farthest = 1 / lobe;

    // All weights first: so they are computed side by side.
    std::array<float, taps.size()> weightOf;
    for (size_t i = 0; i < taps.size(); i++) {
        const float x = tapX[i] - partX, y = tapY[i] - partY;
        const float along = (x * directionX + y * directionY) * lengthX;
        const float across = (y * directionX - x * directionY) * lengthY;
        const float distance = std::min(along * along + across * across, farthest);
        const float base = 0.4f * distance - 1, window = lobe * distance - 1;
        weightOf[i] = (25.0f / 16 * (base * base) - (25.0f / 16 - 1)) * (window * window);
    }
    Pixel sum;
    float weights = 0;
    for (size_t i = 0; i < taps.size(); i++) {
        weights += weightOf[i];
        for (int channel = 0; channel < 4; channel++) {
            sum.channels[channel] += pixels[i]->channels[channel] * weightOf[i];
        }
    }
    for (int channel = 0; channel < 4; channel++) {
        const float f = pixels[F]->channels[channel], g = pixels[G]->channels[channel];
        const float j = pixels[J]->channels[channel], k = pixels[K]->channels[channel];
        const float low = std::min(std::min(f, g), std::min(j, k));
        const float high = std::max(std::max(f, g), std::max(j, k));
        sum.channels[channel] = std::min(std::max(sum.channels[channel] / weights, low), high);
    }
    return sum;
}

// How far the neighbours may be taken away from a pixel before it leaves their range.
float LobeOf(float low, float high) {
    const float toBlack = high > 0 ? low / (4 * high) : 0;
    const float toWhite = low < 1 ? (1 - high) / (4 * low - 4) : 0;
    return std::max(-toBlack, toWhite);
}

// The pixel at this place of the middle row.
Pixel Sharpened(const std::array<PixelRow, 3>& rows, int place) {
    constexpr float strongest = -0.1875f, sharpness = 0.933033f; // 2 to the power -0.1
    const std::array<Pixel, 4> around = {rows[1][place - 1], rows[1][place + 1], rows[0][place],
                                         rows[2][place]};
    float lobe = strongest;
    std::array<float, 4> sums = {};
    for (int i = 0; i < 4; i++) {
        const float low = std::min(std::min(around[0].channels[i], around[1].channels[i]),
                                   std::min(around[2].channels[i], around[3].channels[i]));
        const float high = std::max(std::max(around[0].channels[i], around[1].channels[i]),
                                    std::max(around[2].channels[i], around[3].channels[i]));
        if (i < 3) {
            lobe = std::max(lobe, LobeOf(low, high));
        }
        for (const Pixel& pixel : around) {
            sums[i] += pixel.channels[i];
        }
    }
    lobe = std::min(lobe, 0.0f) * sharpness;
    Pixel result = rows[1][place];
    for (int i = 0; i < 4; i++) {
        result.channels[i] = (lobe * sums[i] + result.channels[i]) / (4 * lobe + 1);
    }
    return result;
}

} // namespace

ImageBuffer UpscalePicture2x(const ImageBuffer& picture, JobControl* control) {
    const int width = picture.width, height = picture.height;
    ImageBuffer enlarged;
    if (picture.pixels.empty() || 2 * std::max(width, height) > maximumTextureSide ||
        !CreateImage(enlarged, 2 * width, 2 * height, picture.grey)) {
        return {};
    }
    enlarged.hasAlpha = picture.hasAlpha;
    ParallelFor(2 * height, rowGrain, [&](int begin, int end) {
        std::array<PixelRow, 4> rows;
        std::array<std::vector<PixelEdges>, 2> edges; // of the rows in the middle
        std::array<const Pixel*, taps.size()> pixels;
        for (int y = begin; y < end && !IsCancelled(control); y++) {
            // New pixels lie a quarter of an old one beside its centre.
            const int top = (y + 1) / 2 - 1;
            const float partY = y % 2 == 0 ? 0.75f : 0.25f;
            if (y == begin || y % 2 == 1) { // else they are those of the last one
                for (int i = 0; i < 4; i++) {
                    ReadRow(picture, top - 1 + i, rows[i]);
                }
                FindEdges(rows[0], rows[1], rows[2], edges[0]);
                FindEdges(rows[1], rows[2], rows[3], edges[1]);
            }
            for (int x = 0; x < 2 * width; x++) {
                const int left = (x + 1) / 2 - 1;
                for (size_t i = 0; i < taps.size(); i++) {
                    // The first pixels may lie two before the row.
                    const int column = left + taps[i][0] + 1;
                    pixels[i] = &rows[taps[i][1] + 1][column < 0 ? width + column : column];
                }
                Store(enlarged, x, y,
                      SharpenedBetween(pixels, &edges[0][left + 1], &edges[1][left + 1],
                                       x % 2 == 0 ? 0.75f : 0.25f, partY));
            }
        }
    });
    ImageBuffer result = enlarged;
    ParallelFor(2 * height, rowGrain, [&](int begin, int end) {
        std::array<PixelRow, 3> rows;
        ReadRow(enlarged, begin - 1, rows[1]);
        ReadRow(enlarged, begin, rows[2]);
        for (int y = begin; y < end && !IsCancelled(control); y++) {
            std::rotate(rows.begin(), rows.begin() + 1, rows.end());
            ReadRow(enlarged, y + 1, rows[2]);
            for (int x = 0; x < 2 * width; x++) {
                Store(result, x, y, Sharpened(rows, x + 1));
            }
        }
    });
    return IsCancelled(control) ? ImageBuffer() : result;
}
