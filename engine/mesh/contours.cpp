#include "engine/mesh/contours.h"

#include <algorithm>
#include <cmath>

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
void Simplify(Contour& contour, std::span<const ObjectVertex> vertices, Test canGo) {
    if (contour.size() < 3) {
        return;
    }
    size_t kept = 0;
    for (size_t i = 0; i < contour.size(); i++) {
        const ObjectVertex& previous = vertices[kept > 0 ? contour[kept - 1] : contour.back()];
        const ObjectVertex& point = vertices[contour[i]];
        const size_t following = i + 1 < contour.size() ? i + 1 : kept > 0 ? 0 : i;
        const ObjectVertex& next = vertices[contour[following]];
        if (!canGo(previous, point, next)) {
            contour[kept++] = contour[i];
        }
    }
    contour.resize(kept);
}

bool PointInsideOutline(std::span<const PlanarPoint> outline, const PlanarPoint& point) {
    bool inside = false;
    for (size_t i = 0; i < outline.size(); i++) {
        const PlanarPoint& a = outline[i];
        const PlanarPoint& b = outline[i + 1 < outline.size() ? i + 1 : 0];
        const double side = SideOfLine(a, b, point);
        if (side == 0 && (point.x - a.x) * (point.x - b.x) <= 0 &&
            (point.y - a.y) * (point.y - b.y) <= 0) {
            return true;
        }
        if ((a.y > point.y) != (b.y > point.y) && (side > 0) == (b.y > a.y)) {
            inside = !inside;
        }
    }
    return inside != (OutlineArea(outline) > 0);
}

} // namespace

std::vector<PlanarPoint> FlattenContour(const Contour& contour,
                                        std::span<const ObjectVertex> vertices,
                                        const Vec3& normal) {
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

void SimplifyContour(Contour& contour, std::span<const ObjectVertex> vertices) {
    Simplify(contour, vertices, CanGo);
}

void SimplifyContourByKeyFlag(Contour& contour, std::span<const ObjectVertex> vertices) {
    Simplify(contour, vertices,
             [](const ObjectVertex& a, const ObjectVertex& b, const ObjectVertex& c) {
                 return a.keyFlag == b.keyFlag && b.keyFlag == c.keyFlag &&
                        (a.keyFlag == 0 || a.keyFlag == 1) && CanGo(a, b, c);
             });
}

void RemovePointsOnEdges(Contour& contour, std::span<const ObjectVertex> vertices) {
    Simplify(contour, vertices, LiesBetween);
}

int ContourTurnSign(const Contour& contour, int sign, std::span<const ObjectVertex> vertices,
                    const Vec3& normal) {
    return sign * OutlineArea(FlattenContour(contour, vertices, normal)) > 0 ? 1 : 0;
}

bool ContourHasNoPointInside(const Contour& contour, std::span<const ObjectVertex> vertices,
                             const Vec3& normal, const Contour& other) {
    const std::vector<PlanarPoint> outline = FlattenContour(contour, vertices, normal);
    const std::vector<PlanarPoint> points = FlattenContour(other, vertices, normal);
    return std::none_of(points.begin(), points.end(), [&](const PlanarPoint& point) {
        return PointInsideOutline(outline, point);
    });
}

void SplicePointerListContour(Contour& outer, int position, const Contour& hole, int holePosition) {
    Contour way(hole.begin() + holePosition, hole.end());
    way.insert(way.end(), hole.begin(), hole.begin() + holePosition + 1);
    way.push_back(outer[position]);
    outer.insert(outer.begin() + position + 1, way.begin(), way.end());
}
