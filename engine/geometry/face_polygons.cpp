#include "engine/geometry/face_polygons.h"

#include <algorithm>
#include <cassert>
#include <cstdlib>
#include <limits>
#include <utility>

#include "engine/geometry/real3.h"
#include "engine/mesh/planar_triangulation.h"

FacePolygons::FacePolygons(const Surface& surface, const SurfaceCrossing& crossing, bool behind)
    : surface(surface), crossing(crossing), behind(behind), isPoint(surface.positions.size()) {
    for (const CrossingSeam& seam : crossing.seams) {
        seamFaces.push_back(seam.face);
    }
    for (const auto& [place, point] : crossing.placePoints) {
        isPoint[place] = 1;
    }
}

int FacePolygons::NodeOf(int place) const {
    if (!isPoint[place]) {
        return ~place;
    }
    const auto found = std::lower_bound(
        crossing.placePoints.begin(), crossing.placePoints.end(), place,
        [](const SurfaceCrossing::PlacePoint& p, int wanted) { return p.place < wanted; });
    assert(found != crossing.placePoints.end() && found->place == place);
    return found->point;
}

bool FacePolygons::HasCollapsed(int face) const {
    const auto [a, b, c] = surface.faces[face];
    return isPoint[a] + isPoint[b] + isPoint[c] > 1 &&
           (NodeOf(a) == NodeOf(b) || NodeOf(b) == NodeOf(c) || NodeOf(c) == NodeOf(a));
}

void FacePolygons::Triangulate(int face, std::vector<NodeTriangle>& triangles) const {
    std::vector<NodeEdge> edges = FindOutline(face);
    const std::vector<NodeLoop> loops = FollowLoops(edges);
    if (loops.size() == 1 && loops[0].size() == 3) {
        triangles.push_back({loops[0][0], loops[0][1], loops[0][2]});
        return;
    }
    const size_t first = triangles.size();
    FillPlane(face, loops, triangles);

    // Rounding may have bent a border to a point beside it. Slivers fill what that leaves, so that
    // the neighbours still fit.
    for (size_t i = first; i < triangles.size(); i++) {
        const auto [a, b, c] = triangles[i];
        edges.insert(edges.end(), {{b, a}, {c, b}, {a, c}});
    }
    CancelOpposites(edges);
    for (NodeLoop& loop : FollowLoops(edges)) {
        FillSliver(std::move(loop), triangles);
    }
}

std::vector<NodeEdge> FacePolygons::FindOutline(int face) const {
    std::vector<NodeEdge> edges;
    const auto add = [&](int from, int to, int times) {
        for (int i = 0; i < std::abs(times); i++) {
            edges.push_back(times > 0 ? NodeEdge{from, to} : NodeEdge{to, from});
        }
    };
    const FaceVertices& corners = surface.faces[face];
    for (int edge = 0; edge < 3; edge++) {
        const int start = corners[edge], end = corners[(edge + 1) % 3];
        std::span<const EdgePoint> points = PointsOnEdge(crossing.edgePoints, start, end);
        int node = NodeOf(start);
        int timesBehind = crossing.behind[start];
        for (size_t i = 0; i < points.size(); i++) {
            const EdgePoint& point = start < end ? points[i] : points[points.size() - 1 - i];
            add(node, point.point, TimesKept(timesBehind));
            timesBehind += start < end ? point.step : -point.step;
            node = point.point;
        }
        add(node, NodeOf(end), TimesKept(timesBehind));
    }
    const auto [first, last] = std::equal_range(seamFaces.begin(), seamFaces.end(), face);
    for (auto i = first - seamFaces.begin(); i < last - seamFaces.begin(); i++) {
        add(crossing.seams[i].from, crossing.seams[i].to, behind ? 1 : -1);
    }
    CancelOpposites(edges);
    return edges;
}

void FacePolygons::FillPlane(int face, const std::vector<NodeLoop>& loops,
                             std::vector<NodeTriangle>& triangles) const {
    // Axes in the plane of the face.
    const auto [a, b, c] = surface.faces[face];
    const Real3 origin(surface.positions[a]);
    const Real3 across = Unit(Real3(surface.positions[b]) - origin);
    const Real3 up = Cross(Unit(Cross(across, Real3(surface.positions[c]) - origin)), across);

    std::vector<int> nodes;
    std::vector<PlanarPoint> points;
    std::vector<PlanarOutline> outlines;
    for (const NodeLoop& loop : loops) {
        PlanarOutline& outline = outlines.emplace_back();
        for (const int node : loop) {
            outline.push_back(static_cast<int>(points.size()));
            const Real3 offset = Real3(PositionOf(node)) - origin;
            points.push_back({Dot(offset, across), Dot(offset, up)});
            nodes.push_back(node);
        }
    }
    std::vector<std::array<int, 3>> filled;
    // What crosses itself is put right by the caller.
    static_cast<void>(TriangulatePlane(points, outlines, 0, filled));
    for (const auto& [p, q, r] : filled) {
        triangles.push_back({nodes[p], nodes[q], nodes[r]});
    }
}

// Cuts off corners where that takes the shortest cut.
void FacePolygons::FillSliver(NodeLoop loop, std::vector<NodeTriangle>& triangles) const {
    while (loop.size() >= 3) {
        const size_t count = loop.size();
        size_t best = 0;
        float shortest = std::numeric_limits<float>::infinity();
        for (size_t i = 0; i < count; i++) {
            const float length = Vec3LengthSquared(PositionOf(loop[(i + 1) % count]) -
                                                   PositionOf(loop[(i + count - 1) % count]));
            if (length < shortest) {
                shortest = length;
                best = i;
            }
        }
        triangles.push_back(
            {loop[(best + count - 1) % count], loop[best], loop[(best + 1) % count]});
        loop.erase(loop.begin() + static_cast<std::ptrdiff_t>(best));
    }
}
