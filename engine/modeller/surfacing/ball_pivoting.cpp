#include "engine/modeller/surfacing/ball_pivoting.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <numeric>
#include <optional>

namespace {

// Lengths and their squares as parts of the ball's radius and its square.
constexpr float samePlace = 1e-6f;
constexpr float touching = 1e-3f;

enum class EdgeState : uint8_t {
    Active, // the ball may roll over it
    Inner,  // it has triangles on both sides
    Border, // the ball found no point beyond it
};

// An edge in the direction of its first triangle. Each of its points has a list of them.
struct PivotEdge {
    int from, to;
    int opposite;            // third point of its first triangle
    std::array<int, 2> next; // edge of `from` and of `to`; -1: none
    EdgeState state;
};

// An edge that the ball will roll over.
struct Pivot {
    int edge;
    Vec3 centre; // of the ball on its triangle
};

struct BallPlace {
    int point = -1;
    Vec3 centre;
};

// The angle of a direction, in quarter turns from 0 to 4 that grow with it, but not evenly. Just
// short of a whole turn is none: the ball touches the point already.
float QuarterTurns(float x, float y) {
    constexpr float none = 3.999f;
    const float part = y / (std::abs(x) + std::abs(y));
    const float turns = x < 0 ? 2 - part : y < 0 ? 4 + part : part;
    return turns < none ? turns : 0;
}

class PivotFront {
public:
    PivotFront(std::span<const SurfacePoint> all, float radius, const PivotRules& rules,
               JobControl* control)
        : radius(radius), radiusSquared(radius * radius), rules(rules), control(control) {
        SortPoints(all);
    }

    std::vector<Triangle> Grow() {
        for (int i = 0; i < std::ssize(points) && !IsCancelled(control); i++) {
            if (firstEdge[i] < 0 && AddSeed(i)) {
                Spread();
            }
            ReportProgress(control, static_cast<float>(i) / static_cast<float>(points.size()));
        }
        for (Triangle& triangle : triangles) {
            for (int& point : triangle) {
                point = order[point];
            }
        }
        return std::move(triangles);
    }

private:
    struct Place {
        Vec3 position, normal;
    };

    // By the cells of a grid as wide as the ball, so that neighbours lie close in memory.
    void SortPoints(std::span<const SurfacePoint> all) {
        Vec3 least = all.empty() ? Vec3() : all[0].position;
        for (const SurfacePoint& point : all) {
            least = {std::min(least.x, point.position.x), std::min(least.y, point.position.y),
                     std::min(least.z, point.position.z)};
        }
        grid = {least, 2 * radius};
        std::vector<uint64_t> keys;
        keys.reserve(all.size());
        for (const SurfacePoint& point : all) {
            keys.push_back(CellKey(grid.CellOf(point.position)));
        }
        order.resize(all.size());
        std::iota(order.begin(), order.end(), 0);
        std::ranges::stable_sort(order, {}, [&](int i) { return keys[i]; });
        points.reserve(all.size());
        for (int i = 0; i < std::ssize(order); i++) {
            const uint64_t key = keys[order[i]];
            if (i == 0 || key != keys[order[i - 1]]) {
                cellOf[key] = static_cast<int>(cellStarts.size());
                cellStarts.push_back(i);
            }
            points.push_back({all[order[i]].position, all[order[i]].normal});
        }
        cellStarts.push_back(static_cast<int>(order.size()));
        firstEdge.assign(points.size(), -1);
        activeEdges.assign(points.size(), 0);
    }

    // The points that a ball touching this place can touch, too.
    void FindNear(const Vec3& place) {
        near.clear();
        const Vec3 reach = {2 * radius, 2 * radius, 2 * radius};
        const Cell low = grid.CellOf(place - reach), high = grid.CellOf(place + reach);
        for (int x = low[0]; x <= high[0]; x++) {
            for (int y = low[1]; y <= high[1]; y++) {
                for (int z = low[2]; z <= high[2]; z++) {
                    const int cell = cellOf.Find(CellKey({x, y, z}));
                    for (int i = cell < 0 ? 0 : cellStarts[cell];
                         cell >= 0 && i < cellStarts[cell + 1]; i++) {
                        if (Vec3LengthSquared(points[i].position - place) < 4 * radiusSquared) {
                            near.push_back(i);
                        }
                    }
                }
            }
        }
    }

    // The ball that touches three points, on the side to which their triangle looks.
    std::optional<Vec3> BallCentreOnTriangle(const Triangle& triangle) const {
        const Vec3& origin = points[triangle[0]].position;
        const Vec3 first = points[triangle[1]].position - origin;
        const Vec3 second = points[triangle[2]].position - origin;
        const Vec3 normal = Cross(second, first);
        const float area = Vec3LengthSquared(normal);
        if (!(area > samePlace * radiusSquared * radiusSquared)) {
            return std::nullopt;
        }
        const Vec3 toCentre = (Cross(normal, second) * Vec3LengthSquared(first) -
                               Cross(normal, first) * Vec3LengthSquared(second)) *
                              (1 / (2 * area));
        const float height = radiusSquared - Vec3LengthSquared(toCentre);
        if (!(height >= 0)) {
            return std::nullopt;
        }
        return origin + toCentre + normal * std::sqrt(height / area);
    }

    // Points deeper in the ball than this part of its squared radius fill it.
    bool IsBallEmpty(const Vec3& centre, const Triangle& triangle, float part) const {
        return std::ranges::none_of(near, [&](int i) {
            return Vec3LengthSquared(points[i].position - centre) < part * radiusSquared &&
                   i != triangle[0] && i != triangle[1] && i != triangle[2];
        });
    }

    Vec3 NormalOf(const Triangle& triangle) const {
        const Vec3& origin = points[triangle[0]].position;
        Vec3 normal =
            Cross(points[triangle[2]].position - origin, points[triangle[1]].position - origin);
        Vec3Normalize(normal);
        return normal;
    }

    // Whether a triangle looks the way of a point; points without a normal agree with all.
    bool Agrees(const Vec3& normal, int point, float least) const {
        const Vec3& own = points[point].normal;
        return Vec3Dot(normal, own) > least || Vec3Dot(own, own) == 0;
    }

    bool AddSeed(int point) {
        constexpr float leastSeedCosine = 0.5f;
        constexpr size_t mostTried = 12;
        FindNear(points[point].position);
        const auto distance = [&](int other) {
            return Vec3LengthSquared(points[other].position - points[point].position);
        };
        std::erase_if(near, [&](int other) {
            return !(distance(other) > samePlace * radiusSquared) && other != point;
        });
        std::vector<int> free;
        std::ranges::copy_if(near, std::back_inserter(free),
                             [&](int other) { return other != point && firstEdge[other] < 0; });
        std::ranges::stable_sort(free, {}, distance);
        free.resize(std::min<size_t>(free.size(), mostTried));
        for (size_t i = 0; i < free.size(); i++) {
            for (size_t j = i + 1; j < free.size(); j++) {
                Triangle triangle = {point, free[i], free[j]};
                Vec3 normal = NormalOf(triangle);
                if (Vec3Dot(normal, points[point].normal) < 0) {
                    std::swap(triangle[1], triangle[2]);
                    normal = -normal;
                }
                if (!Agrees(normal, point, leastSeedCosine) ||
                    !Agrees(normal, triangle[1], leastSeedCosine) ||
                    !Agrees(normal, triangle[2], leastSeedCosine)) {
                    continue;
                }
                const std::optional<Vec3> centre = BallCentreOnTriangle(triangle);
                if (centre && IsBallEmpty(*centre, triangle, 1 - touching)) {
                    triangles.push_back(triangle);
                    for (int corner = 0; corner < 3; corner++) {
                        AddEdge(triangle[corner], triangle[(corner + 1) % 3],
                                triangle[(corner + 2) % 3], *centre);
                    }
                    return true;
                }
            }
        }
        return false;
    }

    // The edge between two points; -1: there is none.
    int FindEdge(int a, int b) const {
        int edge = firstEdge[a];
        while (edge >= 0 && edges[edge].from != b && edges[edge].to != b) {
            edge = edges[edge].next[edges[edge].from == a ? 0 : 1];
        }
        return edge;
    }

    // The side of a new triangle. Where the edge exists, it closes the surface there.
    void AddEdge(int from, int to, int opposite, const Vec3& centre) {
        if (const int edge = FindEdge(from, to); edge >= 0) {
            SetState(edge, EdgeState::Inner);
            return;
        }
        const int number = static_cast<int>(edges.size());
        edges.push_back({from, to, opposite, {firstEdge[from], firstEdge[to]}, EdgeState::Active});
        firstEdge[from] = firstEdge[to] = number;
        activeEdges[from]++;
        activeEdges[to]++;
        front.push_back({number, centre});
    }

    void SetState(int edge, EdgeState state) {
        PivotEdge& changed = edges[edge];
        const int change =
            (state == EdgeState::Inner ? 0 : 1) - (changed.state == EdgeState::Inner ? 0 : 1);
        activeEdges[changed.from] += change;
        activeEdges[changed.to] += change;
        changed.state = state;
    }

    // Whether a triangle may have a side from one point to the other.
    bool IsFree(int from, int to) const {
        const int edge = FindEdge(from, to);
        return edge < 0 || (edges[edge].state != EdgeState::Inner && edges[edge].from == to);
    }

    // The surface has to stay one sheet.
    bool CanReach(const Pivot& pivot, int point) const {
        return (firstEdge[point] < 0 || activeEdges[point] > 0) &&
               IsFree(edges[pivot.edge].from, point) && IsFree(point, edges[pivot.edge].to);
    }

    // Rolls the ball over the edge until it touches another point.
    BallPlace PivotBall(const Pivot& pivot) {
        const int a = edges[pivot.edge].from, b = edges[pivot.edge].to;
        const Vec3 middle = (points[a].position + points[b].position) * 0.5f;
        Vec3 axis = points[b].position - points[a].position;
        Vec3Normalize(axis);
        const Vec3 start = pivot.centre - middle;
        const Vec3 side = Cross(start, axis); // away from the triangle
        const Vec3 across = NormalOf({a, b, edges[pivot.edge].opposite});
        FindNear(middle);
        BallPlace best;
        const float slack = rules.pointNormalTest ? 0.3f : 0.75f;
        float leastTurn = 4;
        for (const int point : near) {
            const Triangle triangle = {a, point, b};
            const std::optional<Vec3> centre =
                point != a && point != b && point != edges[pivot.edge].opposite
                    ? BallCentreOnTriangle(triangle)
                    : std::nullopt;
            if (!centre) {
                continue;
            }
            const Vec3 way = *centre - middle;
            const float turn = QuarterTurns(Vec3Dot(way, start), Vec3Dot(way, side));
            if (turn >= leastTurn) {
                continue;
            }
            const Vec3 normal = NormalOf(triangle);
            if ((!rules.pointNormalTest || Agrees(normal, point, rules.leastCosine)) &&
                (!rules.edgeNormalTest || Vec3Dot(normal, across) > rules.leastCosine) &&
                IsBallEmpty(*centre, triangle, slack)) {
                leastTurn = turn;
                best = {point, *centre};
            }
        }
        return best;
    }

    void Spread() {
        constexpr int stepsBetweenLooks = 256;
        for (int step = 0; !front.empty(); step++) {
            if (step % stepsBetweenLooks == 0 && IsCancelled(control)) {
                return;
            }
            const Pivot pivot = front.front();
            front.pop_front();
            if (edges[pivot.edge].state != EdgeState::Active) {
                continue;
            }
            const BallPlace place = PivotBall(pivot);
            if (place.point < 0 || !CanReach(pivot, place.point)) {
                SetState(pivot.edge, EdgeState::Border);
                continue;
            }
            const int a = edges[pivot.edge].from, b = edges[pivot.edge].to;
            triangles.push_back({a, place.point, b});
            SetState(pivot.edge, EdgeState::Inner);
            AddEdge(a, place.point, b, place.centre);
            AddEdge(place.point, b, a, place.centre);
        }
    }

    float radius, radiusSquared;
    const PivotRules& rules;
    JobControl* control;

    // The points in the order of their cells.
    std::vector<int> order;
    std::vector<Place> points;
    CellGrid grid;
    NumberTable cellOf;
    std::vector<int> cellStarts;

    std::vector<PivotEdge> edges;
    std::vector<int> firstEdge;   // of each point; -1: no triangle has it
    std::vector<int> activeEdges; // of each point that aren't inner ones
    std::deque<Pivot> front;
    std::vector<Triangle> triangles;
    std::vector<int> near;
};

} // namespace

std::vector<Triangle> BallPivotSurface(std::span<const SurfacePoint> points, float radius,
                                       const PivotRules& rules, JobControl* control) {
    return radius > 0 ? PivotFront(points, radius, rules, control).Grow() : std::vector<Triangle>();
}
