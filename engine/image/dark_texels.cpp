// FillDarkTexels: colour spreads into what is black, from all four sides.

#include <algorithm>
#include <array>
#include <vector>

#include "engine/image/texel_filters.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr int threshold = 10; // of red + green + blue: darker ones are filled from brighter ones
constexpr int reach = 8;

struct ColourSum {
    int red = 0, green = 0, blue = 0, count = 0;

    void Add(const ColourSum& other, int sign = 1) {
        red += sign * other.red;
        green += sign * other.green;
        blue += sign * other.blue;
        count += sign * other.count;
    }
};

ColourSum BrightTexel(const uint8_t* texel) {
    return texel[0] + texel[1] + texel[2] > threshold ? ColourSum{texel[0], texel[1], texel[2], 1}
                                                      : ColourSum();
}

// The picture as lines that are filled one after the other.
struct Scan {
    int lines = 0, places = 0;
    size_t lineStep = 0, placeStep = 0;
    bool linesBackwards = false, placesBackwards = false;
};

// Each dark texel gets the mean of the bright ones in the square around it, also of those that were
// filled before. The square's sum is kept up to date, so that its size costs nothing.
void FillInOrder(std::vector<uint8_t>& pixels, const Scan& scan) {
    const auto texelAt = [&](int line, int place) {
        return &pixels[line * scan.lineStep + place * scan.placeStep];
    };
    std::vector<ColourSum> columns(scan.places); // over the lines around the current one
    const auto addLine = [&](int line, int sign) {
        for (int place = 0; place < scan.places && line >= 0 && line < scan.lines; place++) {
            columns[place].Add(BrightTexel(texelAt(line, place)), sign);
        }
    };
    const auto columnAt = [&](int place) {
        return place >= 0 && place < scan.places ? columns[place] : ColourSum();
    };
    const int firstLine = scan.linesBackwards ? scan.lines - 1 : 0;
    for (int line = firstLine - reach; line < firstLine + reach; line++) {
        addLine(line, 1);
    }
    for (int i = 0; i < scan.lines; i++) {
        const int line = scan.linesBackwards ? scan.lines - 1 - i : i;
        if (i > 0) {
            addLine(scan.linesBackwards ? line - reach : line + reach - 1, 1);
            addLine(scan.linesBackwards ? line + reach : line - reach - 1, -1);
        }
        ColourSum square;
        const int firstPlace = scan.placesBackwards ? scan.places - 1 : 0;
        for (int place = firstPlace - reach; place < firstPlace + reach; place++) {
            square.Add(columnAt(place));
        }
        for (int j = 0; j < scan.places; j++) {
            const int place = scan.placesBackwards ? scan.places - 1 - j : j;
            if (j > 0) {
                square.Add(columnAt(scan.placesBackwards ? place - reach : place + reach - 1));
                square.Add(columnAt(scan.placesBackwards ? place + reach : place - reach - 1), -1);
            }
            uint8_t* texel = texelAt(line, place);
            if (texel[0] + texel[1] + texel[2] >= threshold) {
                continue;
            }
            const int count = std::max(square.count, 1);
            texel[0] = static_cast<uint8_t>(square.red / count);
            texel[1] = static_cast<uint8_t>(square.green / count);
            texel[2] = static_cast<uint8_t>(square.blue / count);
            const ColourSum filled = BrightTexel(texel);
            columns[place].Add(filled);
            square.Add(filled);
        }
    }
}

} // namespace

void FillDarkTexels(ImageBuffer& picture) {
    if (picture.grey || picture.pixels.empty()) {
        return;
    }
    const int width = picture.width, height = picture.height;
    const size_t row = size_t{4} * width;
    const std::array<Scan, 4> scans = {
        Scan{width, height, 4, row, false, false}, Scan{width, height, 4, row, false, true},
        Scan{height, width, row, 4, false, true}, Scan{height, width, row, 4, true, true}};
    std::array<std::vector<uint8_t>, 4> filled;
    ParallelFor(4, 1, [&](int i, int) {
        filled[i] = picture.pixels;
        FillInOrder(filled[i], scans[i]);
    });
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        if (picture.pixels[i] + picture.pixels[i + 1] + picture.pixels[i + 2] < threshold) {
            for (size_t j = i; j < i + 3; j++) {
                picture.pixels[j] =
                    std::max({filled[0][j], filled[1][j], filled[2][j], filled[3][j]});
            }
        }
    }
}
