#include "editor/dialog_kit/pictures.h"

#include <algorithm>
#include <array>

namespace {

using Sample = std::array<float, 4>;

Sample PixelAt(const ImageBuffer& image, int x, int y) {
    const size_t index = static_cast<size_t>(y) * image.width + x;
    if (image.grey) {
        const float grey = image.pixels[index];
        return {grey, grey, grey, 255};
    }
    const uint8_t* pixel = &image.pixels[4 * index];
    return {1.0f * pixel[0], 1.0f * pixel[1], 1.0f * pixel[2], image.hasAlpha ? pixel[3] : 255.0f};
}

void Add(Sample& sum, const Sample& sample, float weight = 1) {
    for (size_t i = 0; i < sum.size(); i++) {
        sum[i] += sample[i] * weight;
    }
}

void AppendPixel(RgbaPicture& picture, const Sample& sum, float weight) {
    for (const float part : sum) {
        picture.pixels.push_back(static_cast<uint8_t>(std::min(part / weight + 0.5f, 255.0f)));
    }
}

// Outside of the picture its edge goes on.
Sample SmoothSample(const ImageBuffer& image, float x, float y) {
    x = std::clamp(x, 0.0f, static_cast<float>(image.width - 1));
    y = std::clamp(y, 0.0f, static_cast<float>(image.height - 1));
    const int left = static_cast<int>(x), right = std::min(left + 1, image.width - 1);
    const int top = static_cast<int>(y), bottom = std::min(top + 1, image.height - 1);
    const float across = x - static_cast<float>(left), down = y - static_cast<float>(top);
    Sample sum = {};
    Add(sum, PixelAt(image, left, top), (1 - across) * (1 - down));
    Add(sum, PixelAt(image, right, top), across * (1 - down));
    Add(sum, PixelAt(image, left, bottom), (1 - across) * down);
    Add(sum, PixelAt(image, right, bottom), across * down);
    return sum;
}

} // namespace

RgbaPicture PictureForDialog(const ImageBuffer& image, int longestSide) {
    if (image.pixels.empty()) {
        return {};
    }
    const int64_t longest = std::max({image.width, image.height, longestSide});
    const auto shrunk = [&](int side) {
        return std::max(static_cast<int>(int64_t{side} * longestSide / longest), 1);
    };
    RgbaPicture picture = {shrunk(image.width), shrunk(image.height), {}};
    const auto source = [](int64_t place, int from, int to) {
        return static_cast<int>(place * to / from);
    };
    // Each pixel is the mean of those that it stands for.
    for (int y = 0; y < picture.height; y++) {
        const int top = source(y, picture.height, image.height);
        const int bottom = source(y + 1, picture.height, image.height);
        for (int x = 0; x < picture.width; x++) {
            const int left = source(x, picture.width, image.width);
            const int right = source(x + 1, picture.width, image.width);
            Sample sum = {};
            for (int row = top; row < bottom; row++) {
                for (int column = left; column < right; column++) {
                    Add(sum, PixelAt(image, column, row));
                }
            }
            AppendPixel(picture, sum, static_cast<float>((bottom - top) * (right - left)));
        }
    }
    return picture;
}

RgbaPicture PaintSmoothedPreview(const ImageBuffer& image, int width, int height) {
    constexpr int reach = 5, side = 2 * reach + 1;
    constexpr float ownExtraWeight = 19;
    if (image.pixels.empty()) {
        return PaintSmoothedPreview({.pixels = {0}, .width = 1, .height = 1, .grey = true}, width,
                                    height);
    }
    const float stepX = static_cast<float>(image.width - 2) / static_cast<float>(width);
    const float stepY = static_cast<float>(image.height - 2) / static_cast<float>(height);
    // Sums along the rows first, also of those above and below the picture.
    std::vector<Sample> rowSums, own, row;
    for (int y = -reach; y < height + reach; y++) {
        row.clear();
        for (int x = -reach; x < width + reach; x++) {
            row.push_back(
                SmoothSample(image, static_cast<float>(x) * stepX, static_cast<float>(y) * stepY));
        }
        for (int x = 0; x < width; x++) {
            own.push_back(row[x + reach]);
            Sample& sum = rowSums.emplace_back();
            for (int i = 0; i < side; i++) {
                Add(sum, row[x + i]);
            }
        }
    }
    RgbaPicture picture = {width, height, {}};
    for (int pixel = 0; pixel < width * height; pixel++) {
        Sample sum = {};
        Add(sum, own[pixel + reach * width], ownExtraWeight);
        for (int i = 0; i < side; i++) {
            Add(sum, rowSums[pixel + i * width]);
        }
        AppendPixel(picture, sum, side * side + ownExtraWeight);
        picture.pixels.back() = 255;
    }
    return picture;
}
