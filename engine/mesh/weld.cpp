#include "engine/mesh/weld.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <span>
#include <unordered_map>

#include "engine/mesh/normals.h"
#include "engine/mesh/packed_mesh.h"
#include "platform/basics/convert.h"
#include "platform/jobs/jobs.h"

namespace {

// Points by cells of a grid that has no bounds: cells share groups by their hash.
class CellGrid {
public:
    // For searches within this radius, among points that mostly lie this far apart: large cells
    // save looking into several, as long as few points share one.
    CellGrid(const std::vector<Vec3>& points, float searchRadius, float spacing)
        : radius(std::max(searchRadius * 1.0001, 1e-9)),
          cellsPerUnit(1 / std::clamp<double>(spacing, 4 * radius, 16 * radius)) {
        const int bits = std::bit_width(points.size() / 2 + 1);
        mask = (1u << bits) - 1;
        std::vector<int> groupOf(points.size());
        ParallelFor(static_cast<int>(points.size()), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                const Vec3& p = points[i];
                groupOf[i] = Group(Cell(p.x), Cell(p.y), Cell(p.z));
            }
        });
        const ItemGroups groups = GroupItems(groupOf, 1 << bits);
        first = groups.first;
        all.resize(points.size());
        ParallelFor(static_cast<int>(points.size()), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                all[i] = {points[groups.items[i]], groups.items[i]};
            }
        });
    }

    struct Point {
        Vec3 position;
        int number;
    };

    // Group by group, so that those close together follow each other.
    std::span<const Point> AllPoints() const { return all; }

    // Calls use(points) for the groups that may hold points within the radius, each in the order of
    // its points' numbers.
    template <typename Function>
    void ForGroupsAround(const Vec3& p, Function use) const {
        for (int64_t z = Cell(p.z - radius); z <= Cell(p.z + radius); z++) {
            for (int64_t y = Cell(p.y - radius); y <= Cell(p.y + radius); y++) {
                for (int64_t x = Cell(p.x - radius); x <= Cell(p.x + radius); x++) {
                    const int group = Group(x, y, z);
                    use(std::span<const Point>(all.data() + first[group],
                                               all.data() + first[group + 1]));
                }
            }
        }
    }

private:
    int64_t Cell(double coordinate) const {
        constexpr double farthest = 1e15;
        const double cells = coordinate * cellsPerUnit;
        if (!(cells > -farthest)) { // or not a number, which matches nothing
            return static_cast<int64_t>(-farthest);
        }
        const auto whole = static_cast<int64_t>(std::min(cells, farthest));
        return cells < static_cast<double>(whole) ? whole - 1 : whole;
    }

    int Group(int64_t x, int64_t y, int64_t z) const {
        return static_cast<int>((static_cast<uint32_t>(x) + static_cast<uint32_t>(y) * 73856093u +
                                 static_cast<uint32_t>(z) * 19349663u) &
                                mask);
    }

    double radius, cellsPerUnit;
    uint32_t mask;
    std::vector<Point> all;
    std::vector<int> first; // of each group
};

// The median of a few edges.
float TypicalEdge(const Object3D& object) {
    constexpr int samples = 63;
    std::vector<float> lengths;
    for (int i = 0; i < samples && !object.faces.empty(); i++) {
        const auto [p0, p1, p2] =
            FaceCorners(object, object.faces[object.faces.size() * i / samples]);
        const float length = Vec3Length(p1 - p0);
        lengths.push_back(length > 0 ? length : 0);
    }
    std::sort(lengths.begin(), lengths.end());
    return lengths.empty() ? 0 : lengths[lengths.size() / 2];
}

float DistanceSquared(Vec2 a, Vec2 b) {
    const Vec2 apart = a - b;
    return apart.x * apart.x + apart.y * apart.y;
}

// The number of the vertex that stands at this place in the order of the search.
int VertexAt(const AxisOrder* order, int place) {
    return order == nullptr || order->vertices.empty() ? place : order->vertices[place];
}

// What is compared of vertices beside their positions, in the order of the search.
struct WeldDetails {
    std::vector<Vec2> maps, secondMaps; // empty: not compared
    std::vector<int> groups;
};

WeldDetails CollectDetails(const Object3D& object, const WeldRules& rules) {
    const int vertexCount = VertexCount(object);
    const bool maps = rules.mapDistanceSquared < WeldRules::anyDistance;
    const bool secondMaps = rules.secondMapDistanceSquared < WeldRules::anyDistance;
    WeldDetails details;
    details.maps.resize(maps ? vertexCount : 0);
    details.secondMaps.resize(secondMaps ? vertexCount : 0);
    details.groups.resize(rules.groups.size());
    ParallelFor(vertexCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const int number = VertexAt(rules.order, i);
            const ObjectVertex& vertex = object.vertices[number];
            if (maps) {
                details.maps[i] = {vertex.u, vertex.v};
            }
            if (secondMaps) {
                details.secondMaps[i] = SecondMap(vertex);
            }
            if (!rules.groups.empty()) {
                details.groups[i] = rules.groups[number];
            }
        }
    });
    return details;
}

bool DetailsMatch(const WeldDetails& details, const WeldRules& rules, int a, int b) {
    return (details.maps.empty() ||
            DistanceSquared(details.maps[a], details.maps[b]) < rules.mapDistanceSquared) &&
           (details.secondMaps.empty() ||
            DistanceSquared(details.secondMaps[a], details.secondMaps[b]) <
                rules.secondMapDistanceSquared) &&
           (details.groups.empty() || details.groups[a] == details.groups[b]);
}

// Cells of ClusterVerticesOnGrid.
struct CellHash {
    size_t operator()(const std::array<int, 3>& cell) const {
        uint64_t hash = 0;
        for (const int part : cell) {
            hash = (hash ^ static_cast<uint32_t>(part)) * 0x9E3779B97F4A7C15u;
            hash ^= hash >> 32;
        }
        return hash;
    }
};

// The groups of vertices that WeldVertices keeps apart: the tag of the last face that uses each.
std::vector<int> GroupByFaceTag(const Object3D& object, const AxisOrder& order) {
    std::vector<int> groups;
    const auto sameTag = [&](const ObjectFace& face) { return face.tag == object.faces[0].tag; };
    if (std::all_of(object.faces.begin(), object.faces.end(), sameTag)) {
        return groups;
    }
    groups.resize(object.vertices.size());
    for (int i = 0; i < FaceCount(object); i++) {
        const ObjectFace& face = object.faces[order.faces.empty() ? i : order.faces[i]];
        for (int corner = 0; corner < 3; corner++) {
            groups[Corner(face, corner)] = static_cast<int16_t>(face.tag);
        }
    }
    return groups;
}

// A copy with the vertices that stay, in this order, and all faces that the test takes by their new
// corners.
template <typename Test>
std::unique_ptr<Object3D> BuildWelded(const Object3D& source, const std::vector<int>& targets,
                                      const AxisOrder& order, Test takes) {
    std::vector<int> kept;
    std::vector<int> newNumber(source.vertices.size());
    for (int i = 0; i < VertexCount(source); i++) {
        const int vertex = VertexAt(&order, i);
        if (targets[vertex] == vertex) {
            newNumber[vertex] = static_cast<int>(kept.size());
            kept.push_back(vertex);
        }
    }
    auto result = std::make_unique<Object3D>();
    CopyObjectHeader(*result, source);
    CopyVertices(*result, source, kept);

    result->faces.reserve(source.faces.size());
    for (int i = 0; i < FaceCount(source); i++) {
        const ObjectFace& face = source.faces[order.faces.empty() ? i : order.faces[i]];
        const int a = newNumber[targets[face.n0]];
        const int b = newNumber[targets[face.n1]];
        const int c = newNumber[targets[face.n2]];
        if (takes(a, b, c)) {
            ObjectFace& copy = result->faces.emplace_back(face);
            SetFaceIndices(copy, a, b, c);
            copy.neighbour = {-1, -1, -1};
        }
    }
    return result;
}

bool HasThreeCorners(int a, int b, int c) {
    return a != b && b != c && c != a;
}

std::unique_ptr<Object3D> WeldWithinTags(const Object3D& source, float scale, bool twoMaps) {
    const AxisOrder order = FindOrderAlongLongestAxis(source);
    WeldRules rules;
    rules.distanceSquared = TINY_EPSILON * scale;
    rules.mapDistanceSquared = SMALL_EPSILON;
    if (twoMaps) {
        rules.secondMapDistanceSquared = SMALL_EPSILON;
    }
    rules.groups = GroupByFaceTag(source, order);
    rules.order = &order;
    auto result = BuildWelded(source, FindWeldTargets(source, rules), order, HasThreeCorners);
    ComputeVertexNormals(*result);
    return result;
}

} // namespace

std::vector<int> FindWeldTargets(const Object3D& object, const WeldRules& rules) {
    const int vertexCount = VertexCount(object);
    std::vector<int> targets(vertexCount);
    std::iota(targets.begin(), targets.end(), 0);
    if (!(rules.distanceSquared > 0)) {
        return targets;
    }

    std::vector<Vec3> positions(vertexCount);
    ParallelFor(vertexCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            positions[i] = Position(object.vertices[VertexAt(rules.order, i)]);
        }
    });
    const CellGrid grid(positions, std::sqrt(rules.distanceSquared), TypicalEdge(object));
    const WeldDetails details = CollectDetails(object, rules);
    const int64_t lookBack =
        rules.order == nullptr ? vertexCount : int64_t{2} * rules.order->window;
    const auto findMatch = [&](int i, const Vec3& position, auto attracts) {
        if (!rules.looks.empty() && !rules.looks[VertexAt(rules.order, i)]) {
            return i;
        }
        int match = i;
        grid.ForGroupsAround(position, [&](std::span<const CellGrid::Point> group) {
            for (const CellGrid::Point& other : group) {
                if (other.number >= match) {
                    break;
                }
                if (Vec3LengthSquared(other.position - position) < rules.distanceSquared &&
                    i - other.number <= lookBack && attracts(other.number) &&
                    DetailsMatch(details, rules, other.number, i)) {
                    match = other.number;
                }
            }
        });
        return match;
    };

    if (rules.attractedByKept) {
        for (int i = 0; i < vertexCount; i++) {
            targets[i] =
                findMatch(i, positions[i], [&](int other) { return targets[other] == other; });
        }
    } else {
        ParallelFor(vertexCount, parallelGrain, [&](int begin, int end) {
            for (const CellGrid::Point& point : grid.AllPoints().subspan(begin, end - begin)) {
                targets[point.number] =
                    findMatch(point.number, point.position, [](int) { return true; });
            }
        });
        for (int& target : targets) {
            target = targets[target]; // of a vertex before it, so already final
        }
    }
    if (rules.order == nullptr || rules.order->vertices.empty()) {
        return targets;
    }
    std::vector<int> byNumber(vertexCount);
    for (int i = 0; i < vertexCount; i++) {
        byNumber[rules.order->vertices[i]] = rules.order->vertices[targets[i]];
    }
    return byNumber;
}

std::unique_ptr<Object3D> WeldVertices(const Object3D& source, float scale) {
    return WeldWithinTags(source, scale, false);
}

std::unique_ptr<Object3D> WeldVerticesTwoMaps(const Object3D& source, float scale) {
    return WeldWithinTags(source, scale, true);
}

std::unique_ptr<Object3D> WeldVerticesWithTolerances(const Object3D& source,
                                                     float positionTolerance, float mapTolerance) {
    const AxisOrder order = FindOrderAlongLongestAxis(source);
    WeldRules rules;
    rules.distanceSquared = positionTolerance * positionTolerance;
    rules.mapDistanceSquared = mapTolerance * mapTolerance;
    rules.attractedByKept = true;
    rules.order = &order;
    auto result = BuildWelded(source, FindWeldTargets(source, rules), order, HasThreeCorners);
    for (ObjectFace& face : result->faces) {
        face.map = {};
    }
    if (!result->keys.empty()) {
        for (size_t i = 0; i < result->vertices.size(); i++) {
            SetPosition(result->vertices[i], result->keys[0].vertices[i].position);
        }
    }
    ComputeVertexNormals(*result);
    return result;
}

std::unique_ptr<Object3D> WeldVerticesKeepFaces(const Object3D& source, float positionTolerance,
                                                float mapTolerance) {
    if (source.faces.empty()) {
        return nullptr;
    }
    WeldRules rules;
    rules.distanceSquared = positionTolerance * positionTolerance;
    rules.mapDistanceSquared = mapTolerance < 0 ? 1000000 : mapTolerance * mapTolerance;
    const auto hasTag = [](const ObjectFace& face) { return face.tag != 0; };
    if (std::any_of(source.faces.begin(), source.faces.end(), hasTag)) {
        rules.looks.assign(source.vertices.size(), 0);
        for (const ObjectFace& face : source.faces) {
            if (face.tag != 0) {
                rules.looks[face.n0] = rules.looks[face.n1] = rules.looks[face.n2] = 1;
            }
        }
    }
    return BuildWelded(source, FindWeldTargets(source, rules), AxisOrder(),
                       [](int, int, int) { return true; });
}

std::unique_ptr<Object3D> ClusterVerticesOnGrid(const Object3D& source, float cell) {
    // A whole number of cells per unit, except for cells that are larger than one.
    const float cellsPerUnit = cell > 1 ? 1 / cell : static_cast<float>(TruncateToInt(1 / cell));
    std::unordered_map<std::array<int, 3>, int, CellHash> firstInCell;
    std::vector<int> targets(source.vertices.size());
    for (int i = 0; i < VertexCount(source); i++) {
        const Vec3 scaled = Position(source.vertices[i]) * cellsPerUnit;
        const std::array<int, 3> key = {TruncateToInt(scaled.x), TruncateToInt(scaled.y),
                                        TruncateToInt(scaled.z)};
        targets[i] = firstInCell.try_emplace(key, i).first->second;
    }
    return BuildWelded(source, targets, AxisOrder(),
                       [](int a, int b, int c) { return a != b || b != c; });
}

std::unique_ptr<Object3D> ClusterVerticesDefault(const Object3D& source) {
    return ClusterVerticesOnGrid(source, SMALL_EPSILON);
}
