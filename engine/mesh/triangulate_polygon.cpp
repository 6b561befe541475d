#include "engine/mesh/triangulate_polygon.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <unordered_map>

#include "engine/mesh/object3d.h"
#include "engine/mesh/planar_triangulation.h"

std::atomic<int> triangulationCount = 0;

namespace {

using Triangles = std::vector<std::array<int, 3>>;

// A contour as seen from the tip of the axis.
struct FlatContour {
    const Contour* contour;
    std::vector<PlanarPoint> points;
    double area; // positive: counter-clockwise
};

double LargestDistance(const std::vector<PlanarPoint>& points) {
    double largest = 0;
    for (const PlanarPoint& point : points) {
        largest =
            std::max({largest, std::fabs(point.x - points[0].x), std::fabs(point.y - points[0].y)});
    }
    return largest;
}

// Sine of the turn from a to b at the origin.
double TurnAt(const PlanarPoint& origin, const PlanarPoint& a, const PlanarPoint& b) {
    return SideOfLine(origin, a, b) / (std::hypot(a.x - origin.x, a.y - origin.y) *
                                       std::hypot(b.x - origin.x, b.y - origin.y));
}

// Whether a fan from the first point fills the outline without slivers.
bool IsConvex(const FlatContour& flat) {
    constexpr double smallestTurn = 0.01;
    const std::vector<PlanarPoint>& points = flat.points;
    const size_t count = points.size();
    const double direction = flat.area > 0 ? 1 : -1;
    for (size_t i = 0; i < count; i++) {
        const PlanarPoint& point = points[i];
        const PlanarPoint& next = points[(i + 1) % count];
        const bool isInFan = i > 0 && i + 1 < count;
        if (!(direction * TurnAt(point, next, points[(i + count - 1) % count]) > smallestTurn) ||
            (isInFan && !(direction * TurnAt(points[0], point, next) > smallestTurn))) {
            return false;
        }
    }
    return true;
}

void AddFan(const Contour& contour, Triangles& triangles) {
    for (size_t i = 2; i < contour.size(); i++) {
        triangles.push_back({contour[0], contour[i - 1], contour[i]});
    }
}

// Splits a polygon of four points between the first and the third, unless that leaves it or makes a
// sliver.
void AddQuad(const FlatContour& flat, Triangles& triangles) {
    const Contour& c = *flat.contour;
    const std::vector<PlanarPoint>& p = flat.points;
    const double turn = flat.area > 0 ? 1 : -1;
    const double smallerArea =
        std::min(turn * SideOfLine(p[0], p[1], p[2]), turn * SideOfLine(p[0], p[2], p[3]));
    const double smallerOfOthers =
        std::min(turn * SideOfLine(p[0], p[1], p[3]), turn * SideOfLine(p[1], p[2], p[3]));
    if (smallerArea > 0 && smallerArea > 0.01 * smallerOfOthers) {
        AddFan(c, triangles);
    } else {
        triangles.push_back({c[0], c[1], c[3]});
        triangles.push_back({c[1], c[2], c[3]});
    }
}

// The outline comes first.
bool AddPolygonWithHoles(const std::vector<FlatContour>& contours, Triangles& triangles) {
    const bool clockwise = contours[0].area < 0;
    std::vector<int> vertices;
    std::vector<PlanarPoint> points;
    std::vector<PlanarOutline> outlines;
    for (const FlatContour& flat : contours) {
        PlanarOutline& outline = outlines.emplace_back();
        for (size_t i = 0; i < flat.points.size(); i++) {
            outline.push_back(static_cast<int>(points.size()));
            points.push_back(flat.points[i]);
            vertices.push_back((*flat.contour)[i]);
        }
        // The inside lies to the left of the outline, and of the holes too.
        const bool isHole = outlines.size() > 1;
        if ((flat.area < 0) != isHole) {
            std::reverse(outline.begin(), outline.end());
        }
    }

    const double size = LargestDistance(contours[0].points);
    // Floats far from the origin are no finer than that.
    const double rounding = 2.5e-7 * std::max(std::fabs(points[0].x), std::fabs(points[0].y));
    const double tolerance = std::max(std::min<double>(TINY_EPSILON, 1e-4 * size), rounding);
    Triangles inside;
    const bool sound = TriangulatePlane(points, outlines, tolerance, inside);
    for (const auto& [a, b, c] : inside) {
        if (clockwise) {
            triangles.push_back({vertices[a], vertices[c], vertices[b]});
        } else {
            triangles.push_back({vertices[a], vertices[b], vertices[c]});
        }
    }
    const bool isEmpty = inside.empty() && std::fabs(contours[0].area) > tolerance * size;
    return sound && !isEmpty;
}

} // namespace

bool TriangulateContours(std::span<const ObjectVertex> vertices, const ContourList& contours,
                         const Vec3& axis, Triangles& triangles) {
    triangulationCount++;
    std::vector<FlatContour> flat;
    for (const Contour& contour : contours) {
        if (contour.size() >= 3) {
            FlatContour& added = flat.emplace_back();
            added.contour = &contour;
            added.points = FlattenContour(contour, vertices, axis);
            added.area = OutlineArea(added.points);
        }
    }
    if (flat.empty()) {
        return true;
    }
    if (flat.size() == 1 && flat[0].points.size() == 3) {
        AddFan(*flat[0].contour, triangles);
        return true;
    }
    if (flat.size() == 1 && flat[0].points.size() == 4) {
        AddQuad(flat[0], triangles);
        return true;
    }

    const auto outline =
        std::max_element(flat.begin(), flat.end(), [](const FlatContour& a, const FlatContour& b) {
            return std::fabs(a.area) < std::fabs(b.area);
        });
    std::swap(*flat.begin(), *outline);
    // Holes that are no more than dust vanish.
    flat.erase(std::remove_if(flat.begin() + 1, flat.end(),
                              [](const FlatContour& hole) {
                                  return LargestDistance(hole.points) <= COARSE_EPSILON;
                              }),
               flat.end());
    const bool clockwise = flat[0].area < 0;
    if (flat.size() == 1 && IsConvex(flat[0])) {
        AddFan(*flat[0].contour, triangles);
        return clockwise;
    }
    return AddPolygonWithHoles(flat, triangles) && clockwise;
}

bool TriangulatePolygon(std::span<const ObjectVertex> vertices, const ContourList& contours,
                        const Vec3& axis, Object3D& output, const ObjectFace& face) {
    Triangles triangles;
    const bool sound = TriangulateContours(vertices, contours, axis, triangles);
    std::unordered_map<int, int> newNumbers;
    for (const Contour& contour : contours) {
        for (const int vertex : contour) {
            if (newNumbers.try_emplace(vertex, VertexCount(output)).second) {
                output.vertices.push_back(vertices[vertex]);
                output.vertices.back().tag = 0;
                output.vertices.back().group = 0;
            }
        }
    }
    for (const auto& [a, b, c] : triangles) {
        assert(newNumbers.contains(a) && newNumbers.contains(b) && newNumbers.contains(c));
        SetFaceIndices(output.faces.emplace_back(face), newNumbers[a], newNumbers[b],
                       newNumbers[c]);
    }
    return sound;
}
