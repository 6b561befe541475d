#include "engine/image/picture_mapping.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/jobs/jobs.h"

namespace {

constexpr int channels = 4;

bool HasArea(const FrameView& frame) {
    return IsPictureSize(frame.width, frame.height) &&
           frame.rgba.size() >= size_t{channels} * frame.width * frame.height;
}

uint8_t Blend(int a, int b, int weight) {
    const int way = std::abs(b - a) * weight >> 8;
    return static_cast<uint8_t>(b > a ? a + way : a - way);
}

// A place between two rows or columns, with its weight for the second one.
struct Sample {
    int first = 0, second = 0;
    int weight = 0;

    Sample(float place, int count) {
        const float inside = std::clamp(place, 0.0f, static_cast<float>(count - 1));
        first = static_cast<int>(inside);
        second = std::min(first + 1, count - 1);
        weight = static_cast<int>((inside - static_cast<float>(first)) * 255);
    }
};

void ReadBetween(const FrameView& frame, const Sample& x, const Sample& y, uint8_t* pixel) {
    const auto at = [&](int column, int row) {
        return &frame.rgba[size_t{channels} * (size_t(row) * frame.width + column)];
    };
    const uint8_t* a = at(x.first, y.first);
    const uint8_t* b = at(x.first, y.second);
    const uint8_t* c = at(x.second, y.first);
    const uint8_t* d = at(x.second, y.second);
    for (int i = 0; i < channels; i++) {
        pixel[i] = Blend(Blend(a[i], b[i], y.weight), Blend(c[i], d[i], y.weight), x.weight);
    }
}

struct ProbeTexel {
    int column = 0, row = 0; // of the cell
    float across = 0, down = 0;
};

ProbeTexel FindTexel(float x, float y, float z) {
    const float ofX = std::abs(x), ofY = std::abs(y), ofZ = std::abs(z);
    if (ofX >= ofY && ofX >= ofZ) {
        return {1, x >= 0 ? 1 : 3, -y / ofX, (x >= 0 ? -z : z) / ofX};
    }
    if (ofY >= ofZ) {
        return {y >= 0 ? 0 : 2, 1, (y >= 0 ? x : -x) / ofY, -z / ofY};
    }
    return {1, z >= 0 ? 0 : 2, -y / ofZ, (z >= 0 ? x : -x) / ofZ};
}

} // namespace

std::vector<uint8_t> ScaleFrame(const FrameView& frame, int width, int height) {
    std::vector<uint8_t> scaled;
    if (!HasArea(frame) || !IsPictureSize(width, height)) {
        return scaled;
    }
    scaled.resize(size_t{channels} * width * height);
    std::vector<Sample> columns;
    const float stepX = static_cast<float>(frame.width - 1) / static_cast<float>(width);
    const float stepY = static_cast<float>(frame.height - 1) / static_cast<float>(height);
    for (int x = 0; x < width; x++) {
        columns.emplace_back(static_cast<float>(x) * stepX, frame.width);
    }
    uint8_t* pixel = scaled.data();
    for (int y = 0; y < height; y++) {
        const Sample row(static_cast<float>(y) * stepY, frame.height);
        for (const Sample& column : columns) {
            ReadBetween(frame, column, row, pixel);
            pixel += channels;
        }
    }
    return scaled;
}

uint8_t BrightnessOf(const uint8_t* rgba) {
    return static_cast<uint8_t>((3 * rgba[0] + 6 * rgba[1] + rgba[2]) / 10);
}

bool ResizeImageBuffer(ImageBuffer& picture, int width, int height) {
    ImageBuffer resized;
    if (picture.pixels.empty() || width < 2 || height < 2 ||
        !CreateImage(resized, width, height, picture.grey)) {
        return false;
    }
    const int bytes = picture.grey ? 1 : channels;
    uint8_t* pixel = resized.pixels.data();
    for (int64_t i = 0; i < height; i++) {
        const int64_t y = i * (picture.height - 1) / (height - 1);
        const int64_t below = std::min<int64_t>(y + 1, picture.height - 1);
        for (int64_t j = 0; j < width; j++) {
            const int64_t x = j * (picture.width - 1) / (width - 1);
            const int64_t right = std::min<int64_t>(x + 1, picture.width - 1);
            for (int k = 0; k < bytes; k++) {
                const auto at = [&](int64_t column, int64_t row) {
                    return picture.pixels[bytes * (row * picture.width + column) + k];
                };
                *pixel++ = static_cast<uint8_t>(
                    (at(x, y) + at(right, y) + at(x, below) + at(right, below)) >> 2);
            }
        }
    }
    resized.hasAlpha = picture.hasAlpha;
    picture = std::move(resized);
    return true;
}

ImageBuffer BuildLatLongFromProbe(const ImageBuffer& cross, int size) {
    constexpr float pi = std::numbers::pi_v<float>;
    const int cell = cross.width / 3;
    ImageBuffer map;
    if (cross.pixels.empty() || cross.grey || cell < 1 || cross.height < 4 * cell ||
        !CreateImage(map, size, size)) {
        return {};
    }
    const auto placeIn = [cell](float place) {
        return std::clamp(static_cast<int>(static_cast<float>(cell) * (place + 1) / 2), 0,
                          cell - 1);
    };
    ParallelFor(size, 32, [&](int begin, int end) {
        for (int row = begin; row < end; row++) {
            const float latitude = pi / 2 - static_cast<float>(row) * pi / static_cast<float>(size);
            for (int column = 0; column < size; column++) {
                const float longitude =
                    static_cast<float>(column) * 2 * pi / static_cast<float>(std::max(size - 1, 1));
                const ProbeTexel texel =
                    FindTexel(std::cos(latitude) * std::cos(longitude), std::sin(latitude),
                              std::cos(latitude) * std::sin(longitude));
                const size_t x = texel.column * cell + placeIn(texel.across);
                const size_t y = texel.row * cell + placeIn(texel.down);
                uint8_t* pixel = &map.pixels[size_t{channels} * (size_t(row) * size + column)];
                std::copy_n(&cross.pixels[channels * (y * cross.width + x)], 3, pixel);
                pixel[3] = 255;
            }
        }
    });
    return map;
}
