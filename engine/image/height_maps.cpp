#include "engine/image/height_maps.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <cstdlib>

#include "platform/jobs/jobs.h"

namespace {

// Of a height difference of 1 between neighbours.
constexpr float slopeScale = 25.0f / 255;

// A little low, so that a flat surface gives 254. Maps of stored projects were made with it.
float InverseSquareRoot(float value) {
    float root = std::bit_cast<float>(0x5F3759DF - (std::bit_cast<int32_t>(value) >> 1));
    for (int i = 0; i < 2; i++) {
        root *= 1.5f - 0.5f * value * root * root;
    }
    return root;
}

// The sum of the slopes on both sides of a sample.
float GradientAt(std::span<const float> slopes, int sample) {
    const size_t next = static_cast<size_t>(sample) + 1;
    return slopes[sample] + slopes[next < slopes.size() ? next : 0];
}

void WriteNormal(uint8_t* pixel, float gradientX, float gradientY, int height) {
    constexpr float flatSquared = 0.64000005f; // of the normal's third component, 0.8
    const float scale =
        127 * InverseSquareRoot(gradientY * gradientY + gradientX * gradientX + flatSquared);
    pixel[0] = static_cast<uint8_t>(scale * gradientX + 128);
    pixel[1] = static_cast<uint8_t>(128 - scale * gradientY);
    pixel[2] = static_cast<uint8_t>(0.8f * scale + 128);
    pixel[3] = static_cast<uint8_t>(std::max(height - 32, 0));
}

// Down the columns, for each pixel of the area. Columns are copied out some at a time, so that what
// the cache fetches is used whole.
std::vector<float> ColumnGradients(const ImageBuffer& heights, const PictureRect& area) {
    constexpr int blockWidth = 32;
    const size_t height = heights.height;
    const size_t stride = height + 72; // columns must not share lines of the cache
    std::vector<uint8_t> columns(stride * blockWidth);
    std::vector<float> slopes(stride * blockWidth);
    std::vector<float> gradients(size_t{1} * area.width * area.height);
    for (int left = 0; left < area.width; left += blockWidth) {
        const int count = std::min(blockWidth, area.width - left);
        for (size_t y = 0; y < height; y++) {
            const uint8_t* row = &heights.pixels[y * heights.width + area.x + left];
            for (int i = 0; i < count; i++) {
                columns[i * stride + y] = row[i];
            }
        }
        for (int i = 0; i < count; i++) {
            HeightLineSlopes({&columns[i * stride], height}, {&slopes[i * stride], height});
        }
        for (int y = 0; y < area.height; y++) {
            float* row = &gradients[size_t{1} * y * area.width + left];
            for (int i = 0; i < count; i++) {
                row[i] = GradientAt({&slopes[i * stride], height}, area.y + y);
            }
        }
    }
    return gradients;
}

void WriteHorizons(const ImageBuffer& softened, const PictureRect& area, uint8_t* pixel) {
    struct Direction {
        int x, y, sign;
    };
    constexpr Direction directions[] = {{1, 0, 1}, {0, 1, 1}, {-1, 0, 1}, {0, -1, -1}};
    constexpr int reach = 7;        // pixels
    constexpr int slopeUnits = 420; // of a slope of 1: a multiple of each distance

    const auto wrap = [](int value, int size) { return (value % size + size) % size; };
    std::vector<uint8_t> wideRow(area.width + 2 * reach); // goes on beyond the edges
    std::vector<int> steepest(area.width);
    for (int y = area.y; y < area.y + area.height; y++) {
        const auto rowAt = [&](int row) {
            return &softened.pixels[size_t{1} * wrap(row, softened.height) * softened.width];
        };
        for (int i = 0; i < area.width + 2 * reach; i++) {
            wideRow[i] = rowAt(y)[wrap(area.x + i - reach, softened.width)];
        }
        const uint8_t* own = &wideRow[reach];
        for (int channel = 0; channel < 4; channel++) {
            const Direction& direction = directions[channel];
            std::fill(steepest.begin(), steepest.end(), 0);
            for (int distance = 1; distance <= reach; distance++) {
                const uint8_t* other = direction.x != 0
                                           ? own + direction.x * distance
                                           : rowAt(y + direction.y * distance) + area.x;
                const int scale = direction.sign * (slopeUnits / distance);
                for (int x = 0; x < area.width; x++) {
                    steepest[x] = std::max(steepest[x], (other[x] - own[x]) * scale);
                }
            }
            for (int x = 0; x < area.width; x++) {
                const float slope = static_cast<float>(steepest[x]) / slopeUnits;
                pixel[4 * x + channel] =
                    static_cast<uint8_t>(255 / std::sqrt(1 + slope * slope)); // the cosine
            }
        }
        pixel += size_t{4} * area.width;
    }
}

size_t PixelBytes(const PictureRect& area) {
    assert(area.width >= 0 && area.height >= 0);
    return size_t{4} * area.width * area.height;
}

[[maybe_unused]] bool LiesWithin(const PictureRect& area, const ImageBuffer& picture) {
    const PictureRect clipped = ClippedToPicture(area, picture);
    return area.width == 0 || area.height == 0 ||
           (clipped.width == area.width && clipped.height == area.height);
}

} // namespace

PictureRect ClippedToPicture(const PictureRect& rect, const ImageBuffer& picture) {
    const int64_t right = std::min<int64_t>(int64_t{rect.x} + rect.width, picture.width);
    const int64_t bottom = std::min<int64_t>(int64_t{rect.y} + rect.height, picture.height);
    const int x = std::max(rect.x, 0);
    const int y = std::max(rect.y, 0);
    if (right <= x || bottom <= y) {
        return {};
    }
    return {x, y, static_cast<int>(right - x), static_cast<int>(bottom - y)};
}

PictureRect Union(const PictureRect& a, const PictureRect& b) {
    const int left = std::min(a.x, b.x), top = std::min(a.y, b.y);
    return {left, top, std::max(a.x + a.width, b.x + b.width) - left,
            std::max(a.y + a.height, b.y + b.height) - top};
}

void HeightLineSlopes(std::span<const uint8_t> line, std::span<float> slopes) {
    assert(slopes.size() == line.size());
    const int count = static_cast<int>(line.size());
    if (count == 0) {
        return;
    }
    int position = 0;
    int height = line[0];
    bool first = true;
    // Draws the slope from the last point to this one.
    const auto addPoint = [&](int nextPosition, int nextHeight) {
        const int distance = nextPosition - position;
        const float slope = first && distance > 1 ? 0
                                                  : static_cast<float>(nextHeight - height) *
                                                        slopeScale / static_cast<float>(distance);
        std::fill(slopes.begin() + position, slopes.begin() + nextPosition, slope);
        position = nextPosition;
        height = nextHeight;
        first = false;
    };

    for (int i = 1; i <= count; i++) {
        const int next = line[i < count ? i : 0];
        if (next == height && i < count) {
            continue;
        }
        // A flat stretch ends before a jump.
        if (i > position + 1 && std::abs(next - height) > 1) {
            addPoint(i - 1, height);
        }
        addPoint(i, next);
    }
}

std::vector<uint8_t> BumpToNormalMap(const ImageBuffer& heights, const PictureRect& area) {
    assert(LiesWithin(area, heights));
    std::vector<uint8_t> normals(heights.pixels.empty() ? 0 : PixelBytes(area));
    if (normals.empty()) {
        return normals;
    }
    const int width = heights.width;
    const std::vector<float> gradientsY = ColumnGradients(heights, area);
    std::vector<float> slopes(width);
    uint8_t* pixel = normals.data();
    const float* gradientY = gradientsY.data();
    for (int y = 0; y < area.height; y++) {
        const std::span row(heights.pixels.data() + size_t{1} * (area.y + y) * width, width);
        HeightLineSlopes(row, slopes);
        for (int x = area.x; x < area.x + area.width; x++) {
            WriteNormal(pixel, GradientAt(slopes, x), *gradientY++, row[x]);
            pixel += 4;
        }
    }
    return normals;
}

std::vector<uint8_t> BumpToNormalMap(const ImageBuffer& heights) {
    return BumpToNormalMap(heights, {0, 0, heights.width, heights.height});
}

void BlurHeights(ImageBuffer& heights) {
    // With an empty row and column on each side, so that edges need no tests.
    const int width = heights.width;
    const size_t stride = size_t{2} + width;
    std::vector<uint8_t> source(stride * (heights.height + 2));
    for (int y = 0; y < heights.height; y++) {
        std::copy_n(&heights.pixels[size_t{1} * y * width], width, &source[(y + 1) * stride + 1]);
    }
    uint8_t* pixel = heights.pixels.data();
    for (int y = 0; y < heights.height; y++) {
        const uint8_t* above = &source[y * stride];
        const uint8_t* row = above + stride;
        const uint8_t* below = row + stride;
        for (int x = 0; x < width; x++) {
            const int sum = above[x] + 2 * above[x + 1] + above[x + 2] + 2 * row[x] +
                            4 * row[x + 1] + 2 * row[x + 2] + below[x] + 2 * below[x + 1] +
                            below[x + 2];
            *pixel++ = static_cast<uint8_t>(sum / 16);
        }
    }
}

ImageBuffer SoftenedHeights(const ImageBuffer& heights) {
    ImageBuffer softened = heights;
    for (int i = 0; i < 4; i++) {
        BlurHeights(softened);
    }
    return softened;
}

std::vector<uint8_t> DisplaceMap(const ImageBuffer& softened, const PictureRect& area) {
    assert(LiesWithin(area, softened));
    std::vector<uint8_t> pixels;
    pixels.reserve(PixelBytes(area));
    for (int y = area.y; y < area.y + area.height; y++) {
        for (int x = area.x; x < area.x + area.width; x++) {
            const uint8_t height = softened.pixels[size_t{1} * y * softened.width + x];
            pixels.insert(pixels.end(), {128, 128, 255, height});
        }
    }
    return pixels;
}

std::vector<uint8_t> HorizonMap(const ImageBuffer& softened, const PictureRect& area) {
    assert(LiesWithin(area, softened));
    std::vector<uint8_t> pixels(PixelBytes(area));
    constexpr int rowGrain = 32;
    ParallelFor(area.height, rowGrain, [&](int begin, int end) {
        WriteHorizons(softened, {area.x, area.y + begin, area.width, end - begin},
                      &pixels[size_t{4} * begin * area.width]);
    });
    return pixels;
}
