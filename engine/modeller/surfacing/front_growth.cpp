#include "engine/modeller/surfacing/front_growth.h"

#include <algorithm>
#include <cassert>
#include <limits>

namespace {

// A triangle is missing on the side of the edge where it runs from a to b.
struct OpenEdge {
    int a, b;
    int opposite = -1; // third point of the triangle on its other side
};

class Front {
public:
    Front(const CellPoints& cells, const FrontRules& rules, JobControl* control)
        : cells(cells),
          points(cells.points),
          rules(rules),
          control(control),
          openEdges(points.size()),
          isUsed(points.size()) {}

    SurfaceTriangles Grow() {
        for (size_t i = 0; i < points.size() && !IsCancelled(control); i++) {
            if (isUsed[i] == 0 && AddSeed(static_cast<int>(i))) {
                Spread();
            }
            ReportProgress(control, static_cast<float>(i) / static_cast<float>(points.size()));
        }
        return std::move(surface);
    }

private:
    void FindNear(const Vec3& place) {
        near.clear();
        const Cell middle = cells.grid.CellOf(place);
        const int reach = rules.reach;
        for (int x = -reach; x <= reach; x++) {
            for (int y = -reach; y <= reach; y++) {
                for (int z = -reach; z <= reach; z++) {
                    const Cell cell = {middle[0] + x, middle[1] + y, middle[2] + z};
                    if (cell[0] < 0 || cell[1] < 0 || cell[2] < 0) {
                        continue;
                    }
                    cells.ForEachIn(cell, [&](int point) { near.push_back(point); });
                }
            }
        }
    }

    // The point that sees the edge under the widest angle makes the triangle whose circle holds no
    // other point; -1: none fits.
    int FindThirdPoint(const OpenEdge& edge, bool onlyUnused) {
        constexpr float leastBend = -0.3f; // cosine to the triangle on the other side
        constexpr float narrowest = 0.95f; // cosine of the angle that the point has
        const float longest = rules.longestEdge * cells.grid.cellSize;
        const auto [a, b, opposite] = edge;
        const Vec3 &from = points[a].position, &to = points[b].position;
        const Vec3 across = opposite >= 0 ? TriangleNormal(points, {b, a, opposite}) : Vec3();
        FindNear((from + to) * 0.5f);
        int best = -1, bestClosing = -1;
        float least = narrowest, leastClosing = narrowest;
        for (const int c : near) {
            if (c == a || c == b || c == opposite) {
                continue;
            }
            Vec3 toA = from - points[c].position, toB = to - points[c].position;
            if (std::max(Vec3Length(toA), Vec3Length(toB)) > longest) {
                continue;
            }
            Vec3Normalize(toA);
            Vec3Normalize(toB);
            const float cosine = Vec3Dot(toA, toB);
            if (cosine >= std::max(least, leastClosing)) {
                continue;
            }
            const Vec3 normal = TriangleNormal(points, {a, b, c});
            const bool agrees = Agrees(normal, a) && Agrees(normal, b) && Agrees(normal, c) &&
                                Vec3Dot(normal, normal) > 0 &&
                                (opposite < 0 || Vec3Dot(normal, across) > leastBend);
            if (!agrees) {
                continue;
            }
            if (cosine < least) {
                least = cosine;
                best = c;
            }
            const bool closes = surface.HasEdge(c, b) || surface.HasEdge(a, c);
            if (closes && cosine < leastClosing && Fits(a, b, c)) {
                leastClosing = cosine;
                bestClosing = c;
            }
        }
        if (best >= 0 && Fits(a, b, best) && (!onlyUnused || isUsed[best] == 0)) {
            return best;
        }
        return onlyUnused ? -1 : bestClosing;
    }

    bool Agrees(const Vec3& normal, int point) const {
        const Vec3& own = points[point].normal;
        return Vec3Dot(normal, own) > rules.leastAgreement || Vec3Dot(own, own) == 0;
    }

    // The surface stays one sheet around every point.
    bool Fits(int a, int b, int c) const {
        return !surface.HasEdge(b, c) && !surface.HasEdge(c, a) &&
               (isUsed[c] == 0 || openEdges[c] > 0);
    }

    bool AddSeed(int point) {
        FindNear(points[point].position);
        int nearest = -1;
        float least = std::numeric_limits<float>::max();
        for (const int other : near) {
            const float distance =
                Vec3LengthSquared(points[other].position - points[point].position);
            if (other != point && isUsed[other] == 0 && distance > 0 && distance < least) {
                least = distance;
                nearest = other;
            }
        }
        if (nearest < 0) {
            return false;
        }
        const int third = FindThirdPoint({point, nearest}, true);
        if (third < 0) {
            return false;
        }
        AddTriangle({point, nearest, third});
        return true;
    }

    void AddTriangle(const Triangle& triangle) {
        surface.Add(triangle);
        for (int corner = 0; corner < 3; corner++) {
            const int from = triangle[corner], to = triangle[(corner + 1) % 3];
            isUsed[from] = 1;
            const int change = surface.HasEdge(to, from) ? -1 : 1;
            openEdges[from] += change;
            openEdges[to] += change;
            if (change > 0) {
                front.push_back({to, from, triangle[(corner + 2) % 3]});
            }
        }
    }

    // Edges that found no point try again as long as the surface grows elsewhere.
    void Spread() {
        std::vector<OpenEdge> waiting;
        for (bool hasGrown = true; hasGrown && !IsCancelled(control);) {
            hasGrown = false;
            front.insert(front.end(), waiting.begin(), waiting.end());
            waiting.clear();
            for (size_t i = 0; i < front.size() && !IsCancelled(control); i++) {
                const OpenEdge edge = front[i];
                if (surface.HasEdge(edge.a, edge.b)) {
                    continue;
                }
                const int third = FindThirdPoint(edge, false);
                if (third >= 0) {
                    AddTriangle({edge.a, edge.b, third});
                    hasGrown = true;
                } else {
                    waiting.push_back(edge);
                }
            }
            front.clear();
        }
    }

    const CellPoints& cells;
    std::span<const SurfacePoint> points;
    const FrontRules& rules;
    JobControl* control;
    SurfaceTriangles surface;
    std::vector<int> openEdges; // that end at each point
    std::vector<char> isUsed;
    std::vector<OpenEdge> front;
    std::vector<int> near;
};

} // namespace

SurfaceTriangles GrowFront(const CellPoints& cells, const FrontRules& rules, JobControl* control) {
    assert(rules.reach > 0 && rules.longestEdge > 0);
    constexpr float longestOfCell = 3;
    SurfaceTriangles surface = Front(cells, rules, control).Grow();
    FillHoles(cells.points, surface, {.longestEdge = longestOfCell * cells.grid.cellSize});
    return surface;
}
