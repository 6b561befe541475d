#include "engine/runtime/volumes/volume_smoothing.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "platform/jobs/jobs.h"

namespace {

constexpr int radius = 3;

struct Tap {
    int x, y, z;
    double weight;
};

// Those at the radius and beyond have no weight, and are left out.
std::vector<Tap> MakeTaps() {
    constexpr double centreWeight = 5;
    constexpr int side = 2 * radius + 1;
    std::vector<Tap> taps;
    double sum = 0;
    for (int i = 0; i < side * side * side; i++) {
        const int x = i % side - radius, y = i / side % side - radius, z = i / side / side - radius;
        const double distance = std::sqrt(x * x + y * y + z * z);
        if (distance < radius) {
            taps.push_back(
                {x, y, z, distance > 0 ? std::sqrt(1 - distance / radius) : centreWeight});
            sum += taps.back().weight;
        }
    }
    for (Tap& tap : taps) {
        tap.weight /= sum;
    }
    return taps;
}

} // namespace

std::vector<uint8_t> SmoothVolume(int n, std::span<const uint8_t> voxels) {
    constexpr double rounding = 1e-9; // so that a uniform inside keeps its value
    assert(voxels.size() == static_cast<size_t>(n) * n * n);
    static const std::vector<Tap> taps = MakeTaps();
    std::vector<uint8_t> smooth(voxels.size());
    ParallelFor(n * n, 16, [&](int firstRow, int endRow) {
        std::vector<double> sums;
        for (int row = firstRow; row < endRow; row++) {
            sums.assign(n, rounding);
            for (const Tap& tap : taps) {
                const int y = row % n + tap.y, z = row / n + tap.z;
                if (y < 0 || y >= n || z < 0 || z >= n) {
                    continue;
                }
                const uint8_t* source = &voxels[(static_cast<size_t>(z) * n + y) * n];
                for (int x = std::max(0, -tap.x); x < std::min(n, n - tap.x); x++) {
                    sums[x] += source[x + tap.x] * tap.weight;
                }
            }
            std::ranges::transform(sums, &smooth[static_cast<size_t>(row) * n],
                                   [](double sum) { return static_cast<uint8_t>(sum); });
        }
    });
    return smooth;
}
