#include "engine/image/software_raster.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <tuple>

#include "platform/basics/convert.h"

namespace {

constexpr int channelCount = 4;
using Channels = std::array<float, channelCount>; // R, G, B, A, 0 to 255

Channels ChannelsOf(int32_t id) {
    const auto bits = static_cast<uint32_t>(id);
    return {static_cast<float>(bits >> 16 & 255), static_cast<float>(bits >> 8 & 255),
            static_cast<float>(bits & 255), static_cast<float>(bits >> 24)};
}

int32_t ColourOf(const Channels& c) {
    const auto byte = [](float value) {
        return static_cast<uint32_t>(std::clamp(value + 0.5f, 0.0f, 255.0f));
    };
    return static_cast<int32_t>(byte(c[3]) << 24 | byte(c[0]) << 16 | byte(c[1]) << 8 | byte(c[2]));
}

// Between the middles of four texels, as the graphics card reads them.
Channels SampleTexture(const ImageBuffer& texture, Vec2 map) {
    struct Place {
        int first = 0, second = 0;
        float part = 0; // of the second
    };
    const auto placeOf = [](float coordinate, int size) {
        const float texel = (coordinate - std::floor(coordinate)) * static_cast<float>(size) - 0.5f;
        const int first = static_cast<int>(std::floor(texel));
        return Place{(first + size) % size, (first + 1) % size, texel - static_cast<float>(first)};
    };
    const Place x = placeOf(map.x, texture.width), y = placeOf(map.y, texture.height);
    const int step = texture.grey ? 1 : channelCount;
    const auto texelAt = [&](int column, int row) {
        return &texture.pixels[step * (static_cast<size_t>(row) * texture.width + column)];
    };
    const uint8_t* corners[] = {texelAt(x.first, y.first), texelAt(x.second, y.first),
                                texelAt(x.first, y.second), texelAt(x.second, y.second)};
    Channels result = {};
    for (int i = 0; i < step; i++) {
        const auto mix = [&](const uint8_t* a, const uint8_t* b) {
            return static_cast<float>(a[i]) + static_cast<float>(b[i] - a[i]) * x.part;
        };
        const float top = mix(corners[0], corners[1]), bottom = mix(corners[2], corners[3]);
        result[i] = top + (bottom - top) * y.part;
    }
    return result;
}

// False: the cell stays as it is.
bool PaintCell(int32_t& id, const RasterTriangle& triangle, RasterPaint paint,
               const ImageBuffer* texture, Vec2 map) {
    if (paint == RasterPaint::Id || texture == nullptr) {
        id = triangle.id;
        return true;
    }
    const Channels texel = SampleTexture(*texture, map);
    Channels cell = ChannelsOf(id);
    constexpr float transparent = 0.25f, nearlyTransparent = 64;
    switch (paint) {
        case RasterPaint::AlphaMask: {
            const float coverage = texel[0];
            if (coverage <= transparent) {
                return false;
            }
            for (int i = 0; i < 3; i++) {
                cell[i] += (255 - cell[i]) * coverage / 255;
            }
            cell[3] = 0;
            break;
        }
        case RasterPaint::Average:
            for (int i = 0; i < 3; i++) {
                cell[i] = cell[3] > 0 ? (cell[i] + texel[i]) / 2 : texel[i];
            }
            cell[3] = texel[3];
            break;
        case RasterPaint::CutOut:
            if (texel[3] < nearlyTransparent) {
                return false;
            }
            cell = texel;
            break;
        default:
            for (int i = 0; i < 3; i++) {
                cell[i] += (texel[i] - cell[i]) * texel[3] / 255;
            }
            cell[3] = 255;
            break;
    }
    id = ColourOf(cell);
    return true;
}

bool IsSeen(const SoftwareRaster& raster, size_t cell, float depth) {
    const float before = raster.cells[cell].depth;
    if (!(depth > 0)) {
        return false;
    }
    if (raster.surface != nullptr) {
        const float wanted = raster.surface->cells[cell].depth;
        return std::fabs(depth - wanted) < std::fabs(before - wanted);
    }
    return raster.depthTest == DepthTest::Always ||
           (raster.depthTest == DepthTest::Nearer ? depth < before : depth > before);
}

// What changes evenly over a triangle.
struct Slope {
    double atOrigin = 0, perColumn = 0, perRow = 0;

    double At(double x, double y) const { return atOrigin + perColumn * x + perRow * y; }
};

bool HasPixels(const ImageBuffer* texture) {
    return texture != nullptr && texture->width > 0 && texture->height > 0 &&
           !texture->pixels.empty();
}

bool IsInside(const SoftwareRaster& raster, int column, int row) {
    return column >= 0 && column < raster.width && row >= 0 && row < raster.height;
}

} // namespace

SoftwareRaster MakeRaster(int width, int height) {
    SoftwareRaster raster;
    raster.width = std::max(width, 0);
    raster.height = std::max(height, 0);
    raster.cells.resize(static_cast<size_t>(raster.width) * raster.height);
    ClearRaster(raster, 0, raster.farPlane);
    return raster;
}

void ClearRaster(SoftwareRaster& raster, int id, float depth) {
    std::ranges::fill(raster.cells, RasterCell{id, depth});
}

void RasterizeTriangle(SoftwareRaster& raster, const RasterTriangle& triangle, RasterPaint paint) {
    assert(raster.cells.size() == size_t{1} * raster.width * raster.height);
    assert(raster.surface == nullptr || raster.surface->cells.size() == raster.cells.size());
    const Vec3 &a = triangle.corners[0], &b = triangle.corners[1], &c = triangle.corners[2];
    const double abX = double{b.x} - a.x, abY = double{b.y} - a.y;
    const double acX = double{c.x} - a.x, acY = double{c.y} - a.y;
    const double area = abX * acY - acX * abY;
    if (!(area > 0)) {
        return; // also when a corner is no number
    }
    const auto slopeOf = [&](double atA, double atB, double atC) {
        Slope slope;
        slope.perColumn = ((atB - atA) * acY - (atC - atA) * abY) / area;
        slope.perRow = ((atC - atA) * abX - (atB - atA) * acX) / area;
        slope.atOrigin = atA - slope.perColumn * a.x - slope.perRow * a.y;
        return slope;
    };

    // In perspective, what is divided by the depth changes evenly.
    std::array<double, 3> weights = {1, 1, 1};
    for (int i = 0; i < 3 && raster.isPerspective; i++) {
        if (!(triangle.corners[i].z > 0)) {
            return;
        }
        weights[i] = 1 / double{triangle.corners[i].z};
    }
    const auto weighted = [&](double atA, double atB, double atC) {
        return slopeOf(atA * weights[0], atB * weights[1], atC * weights[2]);
    };
    const auto& map = triangle.map;
    const Slope weight = weighted(1, 1, 1), depth = weighted(a.z, b.z, c.z);
    const Slope u = weighted(map[0].x, map[1].x, map[2].x);
    const Slope v = weighted(map[0].y, map[1].y, map[2].y);
    const ImageBuffer* texture = HasPixels(raster.texture) ? raster.texture : nullptr;

    // From the first cell whose middle lies on the triangle to before the last one.
    const auto firstCell = [](double place, int size) {
        return TruncateToRange(std::ceil(place - 0.5), 0, size);
    };
    const auto [top, bottom] = std::minmax({a.y, b.y, c.y});
    for (int row = firstCell(top, raster.height); row < firstCell(bottom, raster.height); row++) {
        const double y = row + 0.5;
        double left = INFINITY, right = -INFINITY;
        for (int i = 0; i < 3; i++) {
            const Vec3& from = triangle.corners[i];
            const Vec3& to = triangle.corners[(i + 1) % 3];
            if ((from.y <= y) != (to.y <= y)) {
                // From the upper end, so that neighbours find the same place.
                const auto& [high, low] = from.y < to.y ? std::tie(from, to) : std::tie(to, from);
                const double x =
                    high.x + (double{low.x} - high.x) * (y - high.y) / (double{low.y} - high.y);
                left = std::min(left, x);
                right = std::max(right, x);
            }
        }
        const int end = firstCell(right, raster.width);
        for (int column = firstCell(left, raster.width); column < end; column++) {
            const double x = column + 0.5, w = weight.At(x, y);
            const size_t number = static_cast<size_t>(row) * raster.width + column;
            RasterCell& cell = raster.cells[number];
            const auto cellDepth = static_cast<float>(depth.At(x, y) / w);
            const Vec2 place = {static_cast<float>(u.At(x, y) / w),
                                static_cast<float>(v.At(x, y) / w)};
            if (IsSeen(raster, number, cellDepth) &&
                PaintCell(cell.id, triangle, paint, texture, place)) {
                cell.depth = cellDepth;
            }
        }
    }
}

int RasterCellId(const SoftwareRaster& raster, int column, int row) {
    return IsInside(raster, column, row)
               ? raster.cells[static_cast<size_t>(row) * raster.width + column].id
               : 0;
}

float RasterCellDepth(const SoftwareRaster& raster, int column, int row) {
    return IsInside(raster, column, row)
               ? raster.cells[static_cast<size_t>(row) * raster.width + column].depth
               : 0;
}

ImageBuffer RasterPicture(const SoftwareRaster& raster) {
    ImageBuffer picture;
    if (!CreateImage(picture, raster.width, raster.height)) {
        return picture;
    }
    picture.hasAlpha = true;
    uint8_t* pixel = picture.pixels.data();
    for (const RasterCell& cell : raster.cells) {
        const auto bits = static_cast<uint32_t>(cell.id);
        for (const int shift : {16, 8, 0, 24}) {
            *pixel++ = static_cast<uint8_t>(bits >> shift);
        }
    }
    return picture;
}
