#include "engine/geometry/point_tests.h"

#include <algorithm>

#include "engine/math/axes.h"

bool PointOverFace(const Object3D& object, int face, const Vec3& point) {
    constexpr float tolerance = 0.001f;
    const std::array<Vec3, 3> corners = FaceCalcCorners(object, object.faces[face]);
    const auto isInside = [&](int edge) {
        const Vec3 turn = Cross(point - corners[edge], corners[(edge + 1) % 3] - corners[edge]);
        return Vec3Dot(object.faces[face].calcNormal, turn) >= -tolerance;
    };
    return isInside(0) && isInside(1) && isInside(2);
}

bool PointOutsideFrustumSide(int side, const Vec3& point, const std::array<Vec3, 5>& frustum) {
    const Vec3& eye = frustum[0];
    const Vec3 inward = Cross(frustum[side + 1] - eye, frustum[(side + 1) % 4 + 1] - eye);
    return Vec3Dot(inward, point - eye) <= 0;
}

std::array<Vec3, 2> PrincipalAxesOfPointPairs(std::span<const Vec3> a, std::span<const Vec3> b) {
    std::vector<Vec3> points(a.begin(), a.end());
    points.insert(points.end(), b.begin(), b.end());
    if (points.empty()) {
        return {{{1, 0, 0}, {0, 1, 0}}};
    }
    const float share = 1 / static_cast<float>(points.size());
    Vec3 mean;
    for (const Vec3& point : points) {
        mean += point * share;
    }
    Mat4 covariance, vectors;
    covariance[0] = covariance[5] = covariance[10] = 0;
    for (const Vec3& point : points) {
        for (int i = 0; i < 9; i++) {
            covariance[i / 3 * 4 + i % 3] +=
                AxisValue(point - mean, i / 3) * AxisValue(point - mean, i % 3) * share;
        }
    }
    Mat4SymmetricEigenvectors(vectors, covariance);
    const auto row = [&](int i) {
        return Vec3{vectors[4 * i], vectors[4 * i + 1], vectors[4 * i + 2]};
    };
    std::array<Vec3, 3> axes = {row(0), row(1), row(2)};
    std::ranges::sort(
        axes, {}, [&](const Vec3& axis) { return -Vec3Dot(axis, Transformed(axis, covariance)); });
    return {axes[0], axes[1]};
}
