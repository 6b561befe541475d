#pragma once

// Small systems of equations, and planes through points.

#include <array>
#include <span>

#include "engine/math/vectors.h"

// Sums of equations row * x = value with a few unknowns, which no x fulfils all.
template <int unknowns>
struct LeastSquares {
    using Row = std::array<double, unknowns>;

    std::array<Row, unknowns> products = {}; // only the columns from the diagonal on
    Row values = {};

    void Add(const Row& row, double value) {
        for (int i = 0; i < unknowns; i++) {
            for (int j = i; j < unknowns; j++) {
                products[i][j] += row[i] * row[j];
            }
            values[i] += row[i] * value;
        }
    }
    void Add(const LeastSquares& other) {
        for (int i = 0; i < unknowns; i++) {
            for (int j = i; j < unknowns; j++) {
                products[i][j] += other.products[i][j];
            }
            values[i] += other.values[i];
        }
    }
};

// The x that leaves the smallest errors. Along directions that the equations say nothing about, as
// along a plane that is fitted to itself, it is 0.
std::array<double, 3> Solve(const LeastSquares<3>& equations);
std::array<double, 6> Solve(const LeastSquares<6>& equations);

// The unit normal, of any sign, of the plane that lies closest to the points.
Vec3 NormalOfPoints(std::span<const Vec3> points);
