#include "engine/mesh/planar_triangulation.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <utility>

namespace {

// Points lie on a grid of whole numbers, so that every test is exact. The frame around them takes
// three more bits.
constexpr int gridBits = 26;
constexpr int gridSize = 1 << gridBits;

__extension__ using Wide = __int128;

struct Site {
    int x = 0, y = 0;
    bool operator==(const Site&) const = default;
};

// Positive: c lies to the left of the line from a to b. The result is twice the triangle's area.
int64_t Side(const Site& a, const Site& b, const Site& c) {
    return int64_t{b.x - a.x} * (c.y - a.y) - int64_t{b.y - a.y} * (c.x - a.x);
}

// Whether d lies inside the circle through a, b and c, which run counter-clockwise.
bool InCircle(const Site& a, const Site& b, const Site& c, const Site& d) {
    const int64_t ax = a.x - d.x, ay = a.y - d.y;
    const int64_t bx = b.x - d.x, by = b.y - d.y;
    const int64_t cx = c.x - d.x, cy = c.y - d.y;
    const int64_t a2 = ax * ax + ay * ay, b2 = bx * bx + by * by, c2 = cx * cx + cy * cy;
    const int64_t bc = bx * cy - by * cx, ca = cx * ay - cy * ax, ab = ax * by - ay * bx;

    // Floating point answers all but the closest cases, and is much quicker.
    const double pa = static_cast<double>(a2) * static_cast<double>(bc);
    const double pb = static_cast<double>(b2) * static_cast<double>(ca);
    const double pc = static_cast<double>(c2) * static_cast<double>(ab);
    const double sum = pa + pb + pc;
    const double error = 1e-15 * (std::fabs(pa) + std::fabs(pb) + std::fabs(pc));
    if (std::fabs(sum) > error) {
        return sum > 0;
    }
    return Wide{a2} * bc + Wide{b2} * ca + Wide{c2} * ab > 0;
}

uint64_t SpreadBits(uint64_t value) {
    value = (value | value << 16) & 0x0000ffff0000ffff;
    value = (value | value << 8) & 0x00ff00ff00ff00ff;
    value = (value | value << 4) & 0x0f0f0f0f0f0f0f0f;
    value = (value | value << 2) & 0x3333333333333333;
    return (value | value << 1) & 0x5555555555555555;
}

// A mesh of triangles that covers the sites and a frame of three sites far around them.
//
// Edge e belongs to triangle e / 4 and runs from its own site to that of the next edge,
// counter-clockwise. Its twin is the same edge in the triangle across. The fourth place of each
// triangle stays empty: that saves divisions and a seventh of the time.
class Triangulation {
public:
    explicit Triangulation(std::vector<Site> sitesInOrder) : sites(std::move(sitesInOrder)) {
        const int count = static_cast<int>(sites.size());
        sites.insert(sites.end(), {{-2 * gridSize, -2 * gridSize},
                                   {6 * gridSize, -2 * gridSize},
                                   {-2 * gridSize, 6 * gridSize}});
        edges.reserve(8 * sites.size());
        edgeFrom.resize(sites.size());
        frame = count;
        AddTriangle(count, count + 1, count + 2);

        // Every other site of a row that runs through the plane in short steps, then every other
        // one of the rest: each round finds the mesh evenly filled and its next site nearby.
        int stride = 1;
        while (stride < count) {
            stride *= 2;
        }
        for (int site = 0; site < count; site += stride) {
            Insert(site);
        }
        for (; stride > 1; stride /= 2) {
            for (int site = stride / 2; site < count; site += stride) {
                Insert(site);
            }
        }
    }

    // Puts the border of an area to its left between two sites. It bends to sites within the
    // tolerance. False: it had to bend further, because another border is in the way.
    bool AddBorder(int a, int b, double tolerance) {
        bool straight = true;
        // Detours come to an end; the limit only guards against going round in circles.
        for (int steps = 0; a != b; steps++) {
            if (steps > static_cast<int>(sites.size())) {
                return false;
            }
            int next = FindSiteOnWay(a, b, tolerance);
            if (next != b) {
                next = FindFirstOnLine(a, next);
            }
            int edge = FindEdge(a, next);
            if (edge < 0) {
                if (const int detour = FindDetour(a, next); detour >= 0) {
                    straight = straight && DistanceFromLine(a, b, detour) <= tolerance;
                    next = FindFirstOnLine(a, detour);
                }
                JoinSites(a, next);
                edge = FindEdge(a, next);
            }
            edges[edge].windingStep--;
            edges[edges[edge].twin].windingStep++;
            unchecked.push_back(edge);
            a = next;
        }
        return straight;
    }

    // Flips edges that are no borders until the triangles that the borders disturbed have the best
    // shape again.
    void Improve() { FlipUnchecked(true); }

    // Calls the operation for each triangle inside the frame with its sites and with how often the
    // borders run round it.
    template <typename Operation>
    void ForEachTriangle(Operation operation) const {
        constexpr int unknown = INT32_MIN;
        std::vector<int> windings(edges.size() / 4, unknown);
        std::vector<int> open = {edgeFrom[frame] / 4};
        windings[open[0]] = 0;
        while (!open.empty()) {
            const int triangle = open.back();
            open.pop_back();
            for (int edge = 4 * triangle; edge < 4 * triangle + 3; edge++) {
                const int twin = edges[edge].twin;
                if (twin >= 0 && windings[twin / 4] == unknown) {
                    windings[twin / 4] = windings[triangle] + edges[edge].windingStep;
                    open.push_back(twin / 4);
                }
            }
        }
        for (size_t i = 0; i < windings.size(); i++) {
            const int a = edges[4 * i].site, b = edges[4 * i + 1].site, c = edges[4 * i + 2].site;
            if (a < frame && b < frame && c < frame) {
                operation(a, b, c, windings[i]);
            }
        }
    }

private:
    struct Edge {
        int site = 0;
        int twin = -1;
        int windingStep = 0; // from this side of the edge to the other; not 0: a border
    };

    static int Next(int edge) { return (edge & 3) == 2 ? edge - 2 : edge + 1; }
    static int Previous(int edge) { return (edge & 3) == 0 ? edge + 2 : edge - 1; }
    int End(int edge) const { return edges[Next(edge)].site; }
    int Opposite(int edge) const { return edges[Previous(edge)].site; }

    int64_t SideOf(int a, int b, int c) const { return Side(sites[a], sites[b], sites[c]); }

    void SetEdge(int edge, int site) {
        edges[edge].site = site;
        edgeFrom[site] = edge;
    }
    void Link(int edge, int twin, int windingStep) {
        edges[edge].twin = twin;
        edges[edge].windingStep = windingStep;
        if (twin >= 0) {
            edges[twin].twin = edge;
            edges[twin].windingStep = -windingStep;
        }
    }
    int AddTriangle(int a, int b, int c) {
        const int first = static_cast<int>(edges.size());
        edges.resize(edges.size() + 4);
        SetEdge(first, a);
        SetEdge(first + 1, b);
        SetEdge(first + 2, c);
        return first;
    }

    // Joins the opposite corners of the two triangles at the edge in place of its ends. The edge
    // and its twin then are two of the four edges around.
    void Flip(int edge) {
        const int twin = edges[edge].twin;
        const int edge1 = Next(edge), edge2 = Next(edge1);
        const int twin1 = Next(twin), twin2 = Next(twin1);
        const int q = edges[edge1].site, r = edges[edge2].site, d = edges[twin2].site;
        const Edge fromQ = edges[edge1], fromP = edges[twin1], fromD = edges[twin2];

        SetEdge(edge1, d);
        SetEdge(twin, d);
        SetEdge(twin1, q);
        SetEdge(twin2, r);
        SetEdge(edge, edges[edge].site);
        Link(edge, fromP.twin, fromP.windingStep);
        Link(twin, fromD.twin, fromD.windingStep);
        Link(twin1, fromQ.twin, fromQ.windingStep);
        Link(edge1, twin2, 0);
    }

    // Flips the listed edges where that gives better triangles, and then looks at the edges around
    // them; around a new site only at those that face it.
    void FlipUnchecked(bool allAround) {
        while (!unchecked.empty()) {
            const int edge = unchecked.back();
            unchecked.pop_back();
            const int twin = edges[edge].twin;
            if (twin < 0 || edges[edge].windingStep != 0 ||
                !InCircle(sites[edges[edge].site], sites[End(edge)], sites[Opposite(edge)],
                          sites[Opposite(twin)])) {
                continue;
            }
            Flip(edge);
            unchecked.insert(unchecked.end(), {edge, twin});
            if (allAround) {
                unchecked.insert(unchecked.end(), {Previous(edge), Next(twin)});
            }
        }
    }

    void Insert(int site) {
        int edge = edges.size() > 4 ? edgeFrom[lastInserted] : 0;
        lastInserted = site;
        // Walk to the triangle that holds the site.
        for (int inside = 0; inside < 3;) {
            if (SideOf(edges[edge].site, End(edge), site) < 0) {
                edge = edges[edge].twin;
                inside = 0;
            }
            edge = Next(edge);
            inside++;
        }
        const int edge1 = Next(edge), edge2 = Next(edge1);
        const Edge fromB = edges[edge1], fromC = edges[edge2];
        const int a = edges[edge].site;
        const int second = AddTriangle(fromB.site, fromC.site, site);
        const int third = AddTriangle(fromC.site, a, site);
        SetEdge(edge2, site);
        Link(second, fromB.twin, 0);
        Link(third, fromC.twin, 0);
        Link(edge1, second + 2, 0);
        Link(second + 1, third + 2, 0);
        Link(third + 1, edge2, 0);
        unchecked.insert(unchecked.end(), {edge, second, third});
        FlipUnchecked(false);
    }

    double DistanceFromLine(int a, int b, int site) const {
        const double length = std::hypot(static_cast<double>(sites[b].x - sites[a].x),
                                         static_cast<double>(sites[b].y - sites[a].y));
        return std::fabs(static_cast<double>(SideOf(a, b, site))) / length;
    }

    // Calls the operation for each edge that leaves the site, which is none of the frame, until it
    // returns true.
    template <typename Operation>
    void ForEachEdgeFrom(int site, Operation operation) const {
        const int first = edgeFrom[site];
        int edge = first;
        do {
            if (operation(edge)) {
                return;
            }
            edge = Next(edges[edge].twin);
        } while (edge != first);
    }

    int FindEdge(int a, int b) const {
        if (a >= frame) {
            return edges[FindEdge(b, a)].twin;
        }
        int found = -1;
        ForEachEdgeFrom(a, [&](int edge) {
            found = End(edge) == b ? edge : -1;
            return found >= 0;
        });
        return found;
    }

    // Walks from a site towards another. Calls the operation for each edge on the way, which runs
    // from the right of the way to its left, until it returns true.
    template <typename Operation>
    void WalkTo(int a, int b, Operation operation) const {
        int edge = -1;
        ForEachEdgeFrom(a, [&](int leaving) {
            const int right = End(leaving), left = Opposite(leaving);
            if (right == b || left == b) {
                return true;
            }
            if (SideOf(a, right, b) > 0 && SideOf(a, left, b) <= 0) {
                edge = Next(leaving);
                return true;
            }
            return false;
        });
        while (edge >= 0 && !operation(edge)) {
            const int twin = edges[edge].twin;
            const int ahead = Opposite(twin);
            if (ahead == b) {
                return;
            }
            edge = SideOf(a, b, ahead) > 0 ? Next(twin) : Previous(twin);
        }
    }

    // The first site on the way to b that lies on the line, within the tolerance; b if none does.
    int FindSiteOnWay(int a, int b, double tolerance) const {
        const Site& start = sites[a];
        const double x = static_cast<double>(sites[b].x - start.x);
        const double y = static_cast<double>(sites[b].y - start.y);
        const double lengthSquared = x * x + y * y;
        const double reach = tolerance * tolerance * lengthSquared;
        double nearest = lengthSquared;
        int found = b;
        const auto test = [&](int site) {
            if (site == b || site >= frame) {
                return;
            }
            const double along = static_cast<double>(sites[site].x - start.x) * x +
                                 static_cast<double>(sites[site].y - start.y) * y;
            const double side = static_cast<double>(SideOf(a, b, site));
            if (along > 0 && along < nearest && side * side <= reach) {
                nearest = along;
                found = site;
            }
        };
        ForEachEdgeFrom(a, [&](int edge) {
            test(End(edge));
            return false;
        });
        WalkTo(a, b, [&](int edge) {
            test(Opposite(edges[edge].twin));
            return found != b;
        });
        return found;
    }

    // The first site that lies exactly on the line to b; b if none does.
    int FindFirstOnLine(int a, int b) const {
        int first = FindSiteOnWay(a, b, 0);
        while (first != b) {
            b = first;
            first = FindSiteOnWay(a, b, 0);
        }
        return b;
    }

    // If a border is in the way, the site this side of it that takes the smallest turn to reach, so
    // that no border lies before it; -1: the way is free.
    int FindDetour(int a, int b) const {
        int left = -1, right = -1;
        bool blocked = false;
        WalkTo(a, b, [&](int edge) {
            const int edgeRight = edges[edge].site, edgeLeft = End(edge);
            if (edgeRight < frame && (right < 0 || SideOf(a, right, edgeRight) > 0)) {
                right = edgeRight;
            }
            if (edgeLeft < frame && (left < 0 || SideOf(a, left, edgeLeft) < 0)) {
                left = edgeLeft;
            }
            blocked = edges[edge].windingStep != 0;
            return blocked;
        });
        if (!blocked) {
            return -1;
        }
        return DistanceFromLine(a, b, left) < DistanceFromLine(a, b, right) ? left : right;
    }

    // Makes an edge between two sites by flipping those between them, which are no borders.
    void JoinSites(int a, int b) {
        std::vector<std::pair<int, int>> crossing;
        WalkTo(a, b, [&](int edge) {
            crossing.emplace_back(edges[edge].site, End(edge));
            return false;
        });
        for (size_t i = 0; i < crossing.size(); i++) {
            const auto [start, end] = crossing[i];
            const int edge = FindEdge(start, end);
            const int near = Opposite(edge), far = Opposite(edges[edge].twin);
            if (SideOf(near, far, start) >= 0 || SideOf(near, far, end) <= 0) {
                // The two triangles form no convex shape: wait until others are flipped.
                crossing.emplace_back(start, end);
                continue;
            }
            Flip(edge);
            const int twin = edges[Next(edge)].twin; // across the new edge
            unchecked.insert(unchecked.end(),
                             {edge, Next(edge), Previous(edge), Next(twin), Previous(twin)});
            const int64_t nearSide = SideOf(a, b, near), farSide = SideOf(a, b, far);
            if ((nearSide > 0 && farSide < 0) || (nearSide < 0 && farSide > 0)) {
                crossing.emplace_back(near, far);
            }
        }
    }

    std::vector<Site> sites; // the last three are the frame
    std::vector<Edge> edges;
    std::vector<int> edgeFrom; // an edge that leaves each site
    std::vector<int> unchecked;
    int frame = 0;
    int lastInserted = 0;
};

// The places of the outlines' points on the grid, in a row that runs through the plane in short
// steps.
struct Grid {
    std::vector<Site> sites;
    std::vector<int> pointOfSite; // the first one there
    std::vector<int> siteOfPoint;
    double scale = 1; // from lengths to steps of the grid
};

Grid MakeGrid(std::span<const PlanarPoint> points, const std::vector<int>& used) {
    Grid grid;
    PlanarPoint low = points[used[0]], high = low;
    for (const int point : used) {
        low = {std::min(low.x, points[point].x), std::min(low.y, points[point].y)};
        high = {std::max(high.x, points[point].x), std::max(high.y, points[point].y)};
    }
    const double extent = std::max(high.x - low.x, high.y - low.y);
    grid.scale = extent > 0 ? static_cast<double>(gridSize - 1) / extent : 1;

    struct Place {
        uint64_t order;
        int point;
        Site site;
    };
    std::vector<Place> places;
    places.reserve(used.size());
    for (const int point : used) {
        const Site site = {static_cast<int>(std::lround((points[point].x - low.x) * grid.scale)),
                           static_cast<int>(std::lround((points[point].y - low.y) * grid.scale))};
        places.push_back({SpreadBits(site.x) | SpreadBits(site.y) << 1, point, site});
    }
    std::sort(places.begin(), places.end(), [](const Place& a, const Place& b) {
        return a.order != b.order ? a.order < b.order : a.point < b.point;
    });
    grid.siteOfPoint.resize(points.size());
    for (size_t i = 0; i < places.size(); i++) {
        if (i == 0 || places[i].order != places[i - 1].order) {
            grid.sites.push_back(places[i].site);
            grid.pointOfSite.push_back(places[i].point);
        }
        grid.siteOfPoint[places[i].point] = static_cast<int>(grid.sites.size()) - 1;
    }
    return grid;
}

} // namespace

bool TriangulatePlane(std::span<const PlanarPoint> points, std::span<const PlanarOutline> outlines,
                      double tolerance, std::vector<std::array<int, 3>>& triangles) {
    assert(tolerance >= 0);
    std::vector<int> used;
    for (const PlanarOutline& outline : outlines) {
        for (const int point : outline) {
            if (!std::isfinite(points[point].x) || !std::isfinite(points[point].y)) {
                return false;
            }
            used.push_back(point);
        }
    }
    if (used.empty()) {
        return true;
    }
    const Grid grid = MakeGrid(points, used);
    // A point on a line may leave it by up to one step when both come to the grid.
    const double reach = std::max(tolerance * grid.scale, 1.5);
    Triangulation mesh(grid.sites);

    bool sound = true;
    for (const PlanarOutline& outline : outlines) {
        for (size_t i = 0; i < outline.size(); i++) {
            const int next = outline[i + 1 < outline.size() ? i + 1 : 0];
            sound &= mesh.AddBorder(grid.siteOfPoint[outline[i]], grid.siteOfPoint[next], reach);
        }
    }
    mesh.Improve();
    mesh.ForEachTriangle([&](int a, int b, int c, int winding) {
        if (winding >= 1) {
            triangles.push_back({grid.pointOfSite[a], grid.pointOfSite[b], grid.pointOfSite[c]});
        }
        if (winding != 0 && winding != 1) {
            // Where borders bent to each other, slivers may be left over.
            const Site& pa = grid.sites[a];
            const Site& pb = grid.sites[b];
            const Site& pc = grid.sites[c];
            const auto length = [](const Site& p, const Site& q) {
                return std::hypot(static_cast<double>(q.x - p.x), static_cast<double>(q.y - p.y));
            };
            const double longest = std::max({length(pa, pb), length(pb, pc), length(pc, pa)});
            sound &= static_cast<double>(Side(pa, pb, pc)) <= 2 * reach * longest;
        }
    });
    return sound;
}
