#include "engine/modeller/clouds/decompositions.h"

#include <Eigen/Eigenvalues>

namespace {

template <int unknowns>
std::array<double, unknowns> SmallestSolution(const LeastSquares<unknowns>& equations) {
    constexpr double leastShare = 1e-9; // of the largest eigenvalue; below it is rounding
    Eigen::Matrix<double, unknowns, unknowns> products;
    Eigen::Matrix<double, unknowns, 1> values;
    for (int i = 0; i < unknowns; i++) {
        for (int j = i; j < unknowns; j++) {
            products(i, j) = products(j, i) = equations.products[i][j];
        }
        values(i) = equations.values[i];
    }
    std::array<double, unknowns> solution = {};
    if (!products.allFinite() || !values.allFinite()) {
        return solution;
    }
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix<double, unknowns, unknowns>> solver(products);
    const double least = solver.eigenvalues()(unknowns - 1) * leastShare;
    for (int i = 0; i < unknowns; i++) {
        const double eigenvalue = solver.eigenvalues()(i);
        if (eigenvalue > least) {
            const auto direction = solver.eigenvectors().col(i);
            const double way = direction.dot(values) / eigenvalue;
            for (int j = 0; j < unknowns; j++) {
                solution[j] += way * direction(j);
            }
        }
    }
    return solution;
}

} // namespace

std::array<double, 3> Solve(const LeastSquares<3>& equations) {
    return SmallestSolution(equations);
}

std::array<double, 6> Solve(const LeastSquares<6>& equations) {
    return SmallestSolution(equations);
}

Vec3 NormalOfPoints(std::span<const Vec3> points) {
    Eigen::Vector3d mean = Eigen::Vector3d::Zero();
    for (const Vec3& point : points) {
        mean += Eigen::Vector3d(point.x, point.y, point.z);
    }
    mean /= static_cast<double>(std::max<size_t>(points.size(), 1));
    Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
    for (const Vec3& point : points) {
        const Eigen::Vector3d way = Eigen::Vector3d(point.x, point.y, point.z) - mean;
        spread += way * way.transpose();
    }
    const Eigen::Vector3d normal =
        Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d>(spread).eigenvectors().col(0);
    return {static_cast<float>(normal.x()), static_cast<float>(normal.y()),
            static_cast<float>(normal.z())};
}
