#include "engine/mesh/contours.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"

namespace {

bool IsNeeded(const Vec3& previous, const Vec3& point, const Vec3& next) {
    const float shortest = minimumLengthScale * TINY_EPSILON;
    Vec3 back = previous - point;
    Vec3 ahead = next - point;
    if (Vec3Length(ahead) < shortest) {
        return false;
    }
    if (Vec3Length(back) <= shortest) {
        return true;
    }
    Vec3Normalize(back);
    Vec3Normalize(ahead);
    return std::fabs(Vec3Dot(back, ahead)) <= 1 - coplanarToleranceScale * TINY_EPSILON;
}

bool CanGo(const ObjectVertex& previous, const ObjectVertex& point, const ObjectVertex& next) {
    return !IsNeeded(Position(previous), Position(point), Position(next));
}

bool LiesBetween(const ObjectVertex& previous, const ObjectVertex& point,
                 const ObjectVertex& next) {
    constexpr float rounding = 1e-6f; // of a number: a few cuts in a row leave as much
    const Vec3 from = Position(previous), way = Position(next) - from,
               offset = Position(point) - from;
    const float length = Vec3LengthSquared(way);
    const float along = length > 0 ? std::clamp(Vec3Dot(offset, way) / length, 0.0f, 1.0f) : 0;
    return Vec3Length(offset - way * along) <=
           rounding * std::max(Vec3Length(from), Vec3Length(Position(next)));
}

// Removes the points that can go from between their neighbours.
template <typename Test>
void Simplify(Contour& contour, std::span<const ObjectVertex> vertices,
              const std::vector<bool>& isKept, Test canGo) {
    assert(isKept.empty() || isKept.size() == vertices.size());
    if (contour.size() < 3) {
        return;
    }
    size_t kept = 0;
    for (size_t i = 0; i < contour.size(); i++) {
        const ObjectVertex& previous = vertices[kept > 0 ? contour[kept - 1] : contour.back()];
        const ObjectVertex& point = vertices[contour[i]];
        const size_t following = i + 1 < contour.size() ? i + 1 : kept > 0 ? 0 : i;
        const ObjectVertex& next = vertices[contour[following]];
        if ((!isKept.empty() && isKept[contour[i]]) || !canGo(previous, point, next)) {
            contour[kept++] = contour[i];
        }
    }
    contour.resize(kept);
}

} // namespace

std::vector<PlanarPoint> FlattenContour(const Contour& contour,
                                        std::span<const ObjectVertex> vertices,
                                        const Vec3& normal) {
    assert(AreBelow(contour, static_cast<int>(vertices.size())));
    Vec3 right;
    Vec3PerpendicularBasis(right, normal, 0);
    Vec3 up = Cross(normal, right);
    Vec3Normalize(up);
    std::vector<PlanarPoint> points;
    points.reserve(contour.size());
    for (const int vertex : contour) {
        const ObjectVertex& v = vertices[vertex];
        points.push_back({double{v.x} * right.x + double{v.y} * right.y + double{v.z} * right.z,
                          double{v.x} * up.x + double{v.y} * up.y + double{v.z} * up.z});
    }
    return points;
}

double OutlineArea(std::span<const PlanarPoint> outline) {
    double area = 0;
    for (size_t i = 2; i < outline.size(); i++) {
        area += SideOfLine(outline[0], outline[i - 1], outline[i]) / 2;
    }
    return area;
}

void SimplifyContour(Contour& contour, std::span<const ObjectVertex> vertices,
                     const std::vector<bool>& kept) {
    Simplify(contour, vertices, kept, CanGo);
}

void RemovePointsOnEdges(Contour& contour, std::span<const ObjectVertex> vertices,
                         const std::vector<bool>& kept) {
    Simplify(contour, vertices, kept, LiesBetween);
}
