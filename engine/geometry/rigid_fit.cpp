#include "engine/geometry/rigid_fit.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <numeric>
#include <vector>

#include "engine/geometry/point_tree.h"
#include "engine/math/axes.h"
#include "engine/math/unit_length.h"

namespace {

using Row4 = std::array<double, 4>;

Vec3 MeanOf(std::span<const Vec3> points) {
    std::array<double, 3> sum = {};
    for (const Vec3& point : points) {
        sum[0] += point.x;
        sum[1] += point.y;
        sum[2] += point.z;
    }
    const double part = 1.0 / static_cast<double>(points.size());
    return {static_cast<float>(sum[0] * part), static_cast<float>(sum[1] * part),
            static_cast<float>(sum[2] * part)};
}

// The eigenvector of the largest eigenvalue of a symmetric matrix. The shift makes that the largest
// in size, too.
Row4 LargestEigenvector(std::array<Row4, 4> matrix) {
    constexpr int rounds = 200;
    double size = 0;
    for (const Row4& row : matrix) {
        for (const double value : row) {
            size += std::abs(value);
        }
    }
    for (int i = 0; i < 4; i++) {
        matrix[i][i] += size;
    }
    Row4 vector = {1, 0.01, 0.02, 0.03};
    for (int round = 0; round < rounds && size > 0; round++) {
        Row4 next = {};
        double length = 0;
        for (int i = 0; i < 4; i++) {
            next[i] = std::inner_product(vector.begin(), vector.end(), matrix[i].begin(), 0.0);
            length += next[i] * next[i];
        }
        for (double& value : next) {
            value /= std::sqrt(length);
        }
        vector = next;
    }
    return size > 0 ? vector : Row4{1, 0, 0, 0};
}

} // namespace

// Horn's closed solution with unit quaternions.
Mat4 FitPairsRigid(std::span<const Vec3> points, std::span<const Vec3> targets) {
    assert(points.size() == targets.size());
    if (points.empty()) {
        return Mat4();
    }
    const Vec3 from = MeanOf(points), to = MeanOf(targets);
    std::array<std::array<double, 3>, 3> sums = {};
    for (size_t i = 0; i < points.size(); i++) {
        const Vec3 a = points[i] - from, b = targets[i] - to;
        for (int row = 0; row < 3; row++) {
            for (int column = 0; column < 3; column++) {
                sums[row][column] += double{AxisValue(a, row)} * AxisValue(b, column);
            }
        }
    }
    const auto& [x, y, z] = sums;
    const Row4 q =
        LargestEigenvector({Row4{x[0] + y[1] + z[2], y[2] - z[1], z[0] - x[2], x[1] - y[0]},
                            Row4{y[2] - z[1], x[0] - y[1] - z[2], x[1] + y[0], z[0] + x[2]},
                            Row4{z[0] - x[2], x[1] + y[0], y[1] - x[0] - z[2], y[2] + z[1]},
                            Row4{x[1] - y[0], z[0] + x[2], y[2] + z[1], z[2] - x[0] - y[1]}});
    const auto [w, i, j, k] = q;
    const std::array<std::array<double, 3>, 3> rows = {
        std::array{1 - 2 * (j * j + k * k), 2 * (i * j + k * w), 2 * (i * k - j * w)},
        std::array{2 * (i * j - k * w), 1 - 2 * (i * i + k * k), 2 * (j * k + i * w)},
        std::array{2 * (i * k + j * w), 2 * (j * k - i * w), 1 - 2 * (i * i + j * j)}};
    Mat4 fit;
    for (int row = 0; row < 3; row++) {
        for (int column = 0; column < 3; column++) {
            fit[4 * row + column] = static_cast<float>(rows[row][column]);
        }
    }
    const Vec3 shift = to - Transformed(from, fit);
    for (int axis = 0; axis < 3; axis++) {
        fit[12 + axis] = AxisValue(shift, axis);
    }
    return fit;
}

Mat4 FitPointsRigid(std::span<const Vec3> points, std::span<const Vec3> targets) {
    constexpr int mostRounds = 50;
    if (points.empty() || targets.empty()) {
        return Mat4();
    }
    const NearestPointTree tree(targets);
    Mat4 fit;
    std::vector<int> partners;
    for (int round = 0; round < mostRounds; round++) {
        std::vector<int> nearest;
        std::vector<Vec3> places;
        for (const Vec3& point : points) {
            nearest.push_back(tree.Nearest(Transformed(point, fit)));
            places.push_back(targets[nearest.back()]);
        }
        if (nearest == partners) {
            break;
        }
        partners = std::move(nearest);
        fit = FitPairsRigid(points, places);
    }
    assert(HasUnitLength(Vec3{fit[0], fit[1], fit[2]}) &&
           HasUnitLength(Vec3{fit[4], fit[5], fit[6]}));
    return fit;
}
