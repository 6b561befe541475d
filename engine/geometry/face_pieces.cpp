#include "engine/geometry/face_pieces.h"

#include <algorithm>

#include "engine/geometry/real3.h"

ObjectFace MakeFaceLike(const ObjectFace& source) {
    ObjectFace face;
    face.map = source.map;
    face.nt = source.nt;
    face.nt2 = source.nt2;
    face.ref = source.ref;
    face.index = source.index;
    face.index2 = source.index2;
    return face;
}

std::array<float, 3> FindShares(const std::array<Vec3, 3>& corners, const Vec3& point) {
    const Real3 origin(corners[0]);
    const Real3 side1 = Real3(corners[1]) - origin, side2 = Real3(corners[2]) - origin;
    const Real3 offset = Real3(point) - origin;
    const double d11 = Dot(side1, side1), d22 = Dot(side2, side2), d12 = Dot(side1, side2);
    const double p1 = Dot(offset, side1), p2 = Dot(offset, side2);
    const double area = d11 * d22 - d12 * d12;
    double share1 = 0, share2 = 0;
    if (area > 1e-12 * d11 * d22) {
        share1 = (d22 * p1 - d12 * p2) / area;
        share2 = (d11 * p2 - d12 * p1) / area;
    } else if (d11 >= d22 && d11 > 0) {
        share1 = p1 / d11;
    } else if (d22 > 0) {
        share2 = p2 / d22;
    }
    share1 = std::clamp(share1, 0.0, 1.0);
    share2 = std::clamp(share2, 0.0, 1 - share1);
    return {static_cast<float>(1 - share1 - share2), static_cast<float>(share1),
            static_cast<float>(share2)};
}

std::array<float, 3> FindSharesInPlane(const std::array<Vec3, 3>& corners, const Vec3& point) {
    const auto& [a, b, c] = corners;
    const Vec3 normal = Cross(b - a, c - a);
    const float area = Vec3LengthSquared(normal);
    if (!(area > 0)) {
        return {1.0f / 3, 1.0f / 3, 1.0f / 3};
    }
    const float shareB = Vec3Dot(Cross(point - a, c - a), normal) / area;
    const float shareC = Vec3Dot(Cross(b - a, point - a), normal) / area;
    return {1 - shareB - shareC, shareB, shareC};
}
