#include "engine/image/image_quarters.h"

#include <algorithm>
#include <string>

#include "engine/image/png.h"
#include "platform/files/path_names.h"

std::string QuarterName(int number) {
    return "img" + std::to_string(number) + ".png";
}

bool SaveImageQuarter(const ImageBuffer& picture, int x0, int y0, std::string_view folder,
                      int number) {
    ImageBuffer quarter;
    if (picture.grey || !CreateImage(quarter, picture.width / 2, picture.height / 2) || x0 < 0 ||
        y0 < 0 || x0 > picture.width - quarter.width || y0 > picture.height - quarter.height) {
        return false;
    }
    quarter.hasAlpha = true;
    const size_t rowBytes = size_t{4} * quarter.width;
    for (int y = 0; y < quarter.height; y++) {
        const size_t start = 4 * (static_cast<size_t>(y0 + y) * picture.width + x0);
        std::copy_n(&picture.pixels[start], rowBytes, &quarter.pixels[y * rowBytes]);
    }
    return SavePngRgba(JoinPath(folder, QuarterName(number)), quarter, 0);
}
