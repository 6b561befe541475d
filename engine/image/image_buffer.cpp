#include "engine/image/image_buffer.h"

#include <algorithm>
#include <new>

namespace {

// Fills the target from the source's pixel at each place. columns: the source column of each
// target column.
template <int pixelBytes>
void StretchPixels(const ImageBuffer& source, const std::vector<int>& columns,
                   ImageBuffer& target) {
    uint8_t* pixel = target.pixels.data();
    for (int y = 0; y < target.height; y++) {
        const int64_t sourceY = int64_t{y} * source.height / target.height;
        const uint8_t* row = source.pixels.data() + sourceY * source.width * pixelBytes;
        for (const int column : columns) {
            pixel = std::copy_n(row + int64_t{column} * pixelBytes, pixelBytes, pixel);
        }
    }
}

} // namespace

bool IsPictureSize(int64_t width, int64_t height) {
    return width > 0 && height > 0 && width <= maximumPicturePixels / height;
}

bool CreateImage(ImageBuffer& picture, int64_t width, int64_t height, bool grey) {
    if (!IsPictureSize(width, height)) {
        return false;
    }
    ImageBuffer created;
    try {
        created.pixels.resize(static_cast<size_t>(width * height) * (grey ? 1 : 4));
    } catch (const std::bad_alloc&) {
        return false;
    }
    created.width = static_cast<int>(width);
    created.height = static_cast<int>(height);
    created.grey = grey;
    picture = std::move(created);
    return true;
}

void FillImageAlpha(ImageBuffer& picture, uint8_t alpha) {
    if (picture.grey) {
        return;
    }
    for (size_t i = 3; i < picture.pixels.size(); i += 4) {
        picture.pixels[i] = alpha;
    }
}

void DivideByAlpha(ImageBuffer& picture) {
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        const int alpha = picture.pixels[i + 3];
        for (size_t channel = 0; alpha != 0 && channel < 3; channel++) {
            uint8_t& value = picture.pixels[i + channel];
            value = static_cast<uint8_t>(std::min(255, value * 256 / alpha));
        }
    }
}

void ExpandGreyImage(ImageBuffer& picture) {
    if (!picture.grey) {
        return;
    }
    std::vector<uint8_t> expanded(picture.pixels.size() * 4);
    for (size_t i = 0; i < picture.pixels.size(); i++) {
        std::fill_n(&expanded[i * 4], 4, picture.pixels[i]);
    }
    picture.pixels = std::move(expanded);
    picture.grey = false;
}

void ImageResizeNearest(ImageBuffer& picture, int width, int height) {
    if (picture.pixels.empty() || (width == picture.width && height == picture.height)) {
        return;
    }
    ImageBuffer resized;
    if (!CreateImage(resized, width, height, picture.grey)) {
        return;
    }
    resized.hasAlpha = picture.hasAlpha;
    std::vector<int> columns(width);
    for (int x = 0; x < width; x++) {
        columns[x] = static_cast<int>(int64_t{x} * picture.width / width);
    }
    if (picture.grey) {
        StretchPixels<1>(picture, columns, resized);
    } else {
        StretchPixels<4>(picture, columns, resized);
    }
    picture = std::move(resized);
}

void ImageResizeToMultipleOf128(ImageBuffer& picture) {
    ImageResizeNearest(picture, (picture.width + 127) / 128 * 128,
                       (picture.height + 127) / 128 * 128);
}
