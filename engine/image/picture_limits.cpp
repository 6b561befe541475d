#include "engine/image/picture_limits.h"

#include <algorithm>
#include <cassert>

namespace {

constexpr struct {
    unsigned flag;
    int side;
} pictureLimits[] = {
    {limitPicturesTo128, 128}, {limitPicturesTo256, 256}, {limitPicturesTo512, 512}};

struct PictureSize {
    int width = 0;
    int height = 0;
};

PictureSize LimitedSize(int width, int height, unsigned loadFlags) {
    const auto bothAbove = [=](int side) { return width > side && height > side; };
    if ((loadFlags & halvePictures) != 0 && bothAbove(256)) {
        return {width / 2, height / 2};
    }
    PictureSize size = {width, height};
    const int scale = bothAbove(2048) ? 2 : 1;
    for (const auto& [flag, limit] : pictureLimits) {
        if ((loadFlags & flag) != 0 && bothAbove(limit * scale)) {
            size = {limit * scale, limit * scale};
        }
    }
    return size;
}

// Each new pixel is the mean of four neighbours at its place.
template <int pixelBytes>
void ReducePixels(const ImageBuffer& source, ImageBuffer& target) {
    const int64_t rowBytes = int64_t{source.width} * pixelBytes;
    uint8_t* pixel = target.pixels.data();
    for (int y = 0; y < target.height; y++) {
        const int64_t sourceY = int64_t{y} * (source.height - 1) / std::max(target.height - 1, 1);
        const uint8_t* row = source.pixels.data() + sourceY * rowBytes;
        const uint8_t* below = sourceY + 1 < source.height ? row + rowBytes : row;
        for (int x = 0; x < target.width; x++) {
            const int64_t sourceX = int64_t{x} * (source.width - 1) / std::max(target.width - 1, 1);
            const int64_t left = sourceX * pixelBytes;
            const int64_t right = sourceX + 1 < source.width ? left + pixelBytes : left;
            for (int i = 0; i < pixelBytes; i++) {
                const int sum = row[left + i] + row[right + i] + below[left + i] + below[right + i];
                *pixel++ = static_cast<uint8_t>(sum / 4);
            }
        }
    }
}

} // namespace

void DownscaleImage(ImageBuffer& picture, unsigned loadFlags) {
    const PictureSize size = LimitedSize(picture.width, picture.height, loadFlags);
    ReduceImage(picture, size.width, size.height);
}

void ReduceImage(ImageBuffer& picture, int width, int height) {
    ImageBuffer reduced;
    if ((width == picture.width && height == picture.height) || width > picture.width ||
        height > picture.height || !CreateImage(reduced, width, height, picture.grey)) {
        return;
    }
    reduced.hasAlpha = picture.hasAlpha;
    if (picture.grey) {
        ReducePixels<1>(picture, reduced);
    } else {
        ReducePixels<4>(picture, reduced);
    }
    picture = std::move(reduced);
}
