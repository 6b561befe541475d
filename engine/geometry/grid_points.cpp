#include "engine/geometry/grid_points.h"

#include <algorithm>
#include <cstdint>

namespace {

__extension__ using Wide = __int128;

int Sign(Wide value) {
    return (value > 0 ? 1 : 0) - (value < 0 ? 1 : 0);
}

Wide Product(double a, double b) {
    return Wide{static_cast<int64_t>(a)} * static_cast<int64_t>(b);
}

} // namespace

RoundingGrid MakeRoundingGrid(double farthest) {
    constexpr int gridBits = 39; // leaves room for points that are moved a little
    int exponent = 0;
    std::frexp(std::clamp(farthest, 1e-30, 1e38), &exponent);
    return {std::ldexp(1.0, gridBits - exponent)};
}

int SignOfVolume(const GridPoint& a, const GridPoint& b, const GridPoint& c) {
    // Floating point answers all but the closest cases, and is much quicker.
    const double xy = b.x * c.y, yx = b.y * c.x;
    const double yz = b.y * c.z, zy = b.z * c.y;
    const double zx = b.z * c.x, xz = b.x * c.z;
    const double volume = a.x * (yz - zy) + a.y * (zx - xz) + a.z * (xy - yx);
    const double error = 1e-15 * (std::fabs(a.x) * (std::fabs(yz) + std::fabs(zy)) +
                                  std::fabs(a.y) * (std::fabs(zx) + std::fabs(xz)) +
                                  std::fabs(a.z) * (std::fabs(xy) + std::fabs(yx)));
    if (std::fabs(volume) > error) {
        return volume > 0 ? 1 : -1;
    }
    const auto times = [](double factor, Wide value) {
        return static_cast<int64_t>(factor) * value;
    };
    return Sign(times(a.x, Product(b.y, c.z) - Product(b.z, c.y)) +
                times(a.y, Product(b.z, c.x) - Product(b.x, c.z)) +
                times(a.z, Product(b.x, c.y) - Product(b.y, c.x)));
}

int SignOfCross(const GridPoint& a, const GridPoint& b) {
    int sign = Sign(Product(a.y, b.z) - Product(a.z, b.y));
    if (sign == 0) {
        sign = Sign(Product(a.z, b.x) - Product(a.x, b.z));
    }
    if (sign == 0) {
        sign = Sign(Product(a.x, b.y) - Product(a.y, b.x));
    }
    return sign;
}
