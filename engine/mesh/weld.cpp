#include "engine/mesh/weld.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <span>
#include <unordered_map>

#include "engine/mesh/item_groups.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "platform/basics/convert.h"

namespace {

// What the search compares of every vertex.
struct WeldPoint {
    Vec3 position;
    Vec2 map;
    int group;
    int place; // in the order of the search

    bool SameAs(const WeldPoint& other) const {
        return position == other.position && map == other.map && group == other.group;
    }
};

// Where cells see a point. Either will do to find matches, which are close in both.
using PositionFunction = Vec3 (*)(const WeldPoint&);
Vec3 PositionInSpace(const WeldPoint& point) {
    return point.position;
}
Vec3 PositionOnMap(const WeldPoint& point) {
    return {point.map.x, point.map.y, 0};
}

// Points by cells of a grid that has no bounds: cells share groups by their hash.
class CellGrid {
public:
    // For searches within this radius, among points that mostly lie this far apart: large cells
    // save looking into several, as long as few points share one.
    CellGrid(std::span<const WeldPoint> points, PositionFunction positionOf, float searchRadius,
             float spacing)
        : positionOf(positionOf),
          radius(std::clamp(searchRadius * 1.0001, 1e-9, 1e18)),
          cellsPerUnit(1 / std::clamp<double>(spacing, 4 * radius, 16 * radius)) {
        groupBits = std::bit_width(points.size() / 2 + 1);
        PackedArray<int> groupOf(points.size());
        ParallelFor(static_cast<int>(points.size()), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                groupOf[i] = GroupOf(points[i]);
            }
        });
        groups = GroupItems(groupOf, 1 << groupBits, [&](int i) { return points[i]; });
    }

    int GroupOf(const WeldPoint& point) const {
        const Vec3 p = positionOf(point);
        return GroupOf(Cell(p.x), Cell(p.y), Cell(p.z));
    }

    // Calls use(group) for the groups that may hold points within the radius.
    template <typename Function>
    void ForGroupsAround(const WeldPoint& point, Function use) const {
        const Vec3 p = positionOf(point);
        for (int64_t z = Cell(p.z - radius); z <= Cell(p.z + radius); z++) {
            for (int64_t y = Cell(p.y - radius); y <= Cell(p.y + radius); y++) {
                for (int64_t x = Cell(p.x - radius); x <= Cell(p.x + radius); x++) {
                    use(GroupOf(x, y, z));
                }
            }
        }
    }

    GroupedItems<WeldPoint> groups; // each in the order of the search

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

    int GroupOf(int64_t x, int64_t y, int64_t z) const {
        const uint64_t mixed = (static_cast<uint64_t>(x) * 0x9E3779B97F4A7C15u) ^
                               (static_cast<uint64_t>(y) * 0xC2B2AE3D27D4EB4Fu) ^
                               (static_cast<uint64_t>(z) * 0x165667B19E3779F9u);
        return static_cast<int>((mixed ^ mixed >> 32) * 0x9E3779B97F4A7C15u >> (64 - groupBits));
    }

    PositionFunction positionOf;
    double radius, cellsPerUnit;
    int groupBits;
};

// The median of the shortest edges of a few faces.
float TypicalEdge(const Object3D& object) {
    constexpr int samples = 63;
    std::vector<float> lengths;
    for (int i = 0; i < samples && !object.faces.empty(); i++) {
        const auto [p0, p1, p2] =
            FaceCorners(object, object.faces[object.faces.size() * i / samples]);
        const float length =
            std::min({Vec3Length(p1 - p0), Vec3Length(p2 - p1), Vec3Length(p0 - p2)});
        lengths.push_back(length > 0 ? length : 0);
    }
    std::sort(lengths.begin(), lengths.end());
    return lengths.empty() ? 0 : lengths[lengths.size() / 2];
}

// The extent of a few of the points.
float SampleExtent(std::span<const WeldPoint> points, PositionFunction positionOf) {
    constexpr size_t samples = 500;
    std::vector<Vec3> positions;
    for (size_t i = 0; i < points.size(); i += points.size() / samples + 1) {
        positions.push_back(positionOf(points[i]));
    }
    const PositionBox box = FindPositionBox(positions);
    return (box.max - box.min).*LongestAxis(box);
}

// The grid that parts the points best: by position, unless the object is hardly larger than what is
// merged.
CellGrid MakeGrid(std::span<const WeldPoint> points, const WeldRules& rules, float spacing) {
    const float radius = std::sqrt(rules.distanceSquared);
    const float mapRadius = std::sqrt(rules.mapDistanceSquared);
    if (mapRadius > 0 && SampleExtent(points, PositionOnMap) / mapRadius >
                             SampleExtent(points, PositionInSpace) / radius) {
        return CellGrid(points, PositionOnMap, mapRadius, 0);
    }
    return CellGrid(points, PositionInSpace, radius, spacing);
}

bool IsWithin(Vec2 a, Vec2 b, float distanceSquared) {
    const Vec2 apart = a - b;
    return distanceSquared == WeldRules::anyDistance ||
           apart.x * apart.x + apart.y * apart.y < distanceSquared;
}

// The number of the vertex that stands at this place in the order of the search.
int VertexAt(const AxisOrder* order, int place) {
    return order == nullptr || order->vertices.empty() ? place : order->vertices[place];
}

PackedArray<WeldPoint> PackPoints(const Object3D& object, const WeldRules& rules) {
    PackedArray<WeldPoint> points(object.vertices.size());
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const int number = VertexAt(rules.order, i);
            const ObjectVertex& vertex = object.vertices[number];
            const int group = rules.groups.empty() ? 0 : rules.groups[number];
            points[i] = {Position(vertex), {vertex.u, vertex.v}, group, i};
        }
    });
    return points;
}

bool ComparesSecondMaps(const WeldRules& rules) {
    return rules.secondMapDistanceSquared < WeldRules::anyDistance;
}

bool SecondMapsMatch(const Object3D& object, const WeldRules& rules, const WeldPoint& a,
                     const WeldPoint& b) {
    return IsWithin(SecondMap(object.vertices[VertexAt(rules.order, a.place)]),
                    SecondMap(object.vertices[VertexAt(rules.order, b.place)]),
                    rules.secondMapDistanceSquared);
}

bool MeetInKeys(const Object3D& object, const WeldRules& rules, const WeldPoint& a,
                const WeldPoint& b) {
    const int vertexA = VertexAt(rules.order, a.place), vertexB = VertexAt(rules.order, b.place);
    return std::ranges::all_of(object.keys, [&](const VertexKey& key) {
        return Vec3LengthSquared(key.vertices[vertexA].position - key.vertices[vertexB].position) <
               rules.distanceSquared;
    });
}

uint32_t HashOf(const WeldPoint& point) {
    uint64_t hash = static_cast<uint32_t>(point.group);
    for (const float part :
         {point.position.x, point.position.y, point.position.z, point.map.x, point.map.y}) {
        hash = (hash ^ std::bit_cast<uint32_t>(part + 0.0f)) * 0x9E3779B97F4A7C15u; // -0 is 0
        hash ^= hash >> 32;
    }
    return static_cast<uint32_t>(hash);
}

// For each point the first one that equals it. Equal points lie in the same slice, and the table of
// a slice stays in the cache.
PackedArray<int> FindFirstEquals(std::span<const WeldPoint> points, std::span<const int> slices) {
    PackedArray<int> firstEquals(points.size());
    ParallelFor(static_cast<int>(slices.size()) - 1, 4, [&](int firstSlice, int endSlice) {
        std::vector<int> table;
        for (int slice = firstSlice; slice < endSlice; slice++) {
            const int begin = slices[slice], end = slices[slice + 1];
            const uint32_t mask = std::bit_ceil(2 * static_cast<uint32_t>(end - begin)) - 1;
            table.assign(size_t{1} + mask, -1);
            for (int place = begin; place < end; place++) {
                const WeldPoint& point = points[place];
                firstEquals[place] = place;
                if (!point.SameAs(point)) {
                    continue; // not a number
                }
                uint32_t entry = HashOf(point) & mask;
                while (table[entry] >= 0 && !point.SameAs(points[table[entry]])) {
                    entry = (entry + 1) & mask;
                }
                if (table[entry] >= 0) {
                    firstEquals[place] = table[entry];
                } else {
                    table[entry] = place;
                }
            }
        }
    });
    return firstEquals;
}

// What needs no search in order, and so is found on several threads: a point that equals an earlier
// one goes where that one goes, and one that matches only its equals stays. In most meshes that is
// all of them. Gives the earlier point, the point itself, or -1: it has to be searched.
template <typename Matches>
void FindSureTargets(const CellGrid& grid, Matches matches, std::span<int> targets) {
    const GroupedItems<WeldPoint>& groups = grid.groups;
    constexpr size_t mostCompared = 100; // crowded groups are quicker to search in order
    const auto sureTargetOf = [&](const WeldPoint& point, std::span<const WeldPoint> group) {
        const auto equalsPoint = [&](const WeldPoint& other) { return point.SameAs(other); };
        const std::span<const WeldPoint> few = group.first(std::min(group.size(), mostCompared));
        const auto equal = std::find_if(few.begin(), few.end(), equalsPoint);
        if (equal != few.end() && equal->place < point.place) {
            return equal->place;
        }
        bool isAlone = true;
        grid.ForGroupsAround(point, [&](int around) {
            const std::span<const WeldPoint> others = groups[around];
            isAlone = isAlone && others.size() <= mostCompared &&
                      std::none_of(others.begin(), others.end(), [&](const WeldPoint& other) {
                          return matches(point, other) && !equalsPoint(other);
                      });
        });
        return isAlone ? point.place : -1;
    };
    ParallelFor(groups.GroupCount(), parallelGrain / 16, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            for (const WeldPoint& point : groups[i]) {
                targets[point.place] = sureTargetOf(point, groups[i]);
            }
        }
    });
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

enum class CornerMaps { Stay, OfVertices };

// A copy with the vertices that stay, in this order, and all faces that the test takes by their new
// corners.
template <typename Test>
std::unique_ptr<Object3D> BuildWelded(const Object3D& source, const std::vector<int>& targets,
                                      const AxisOrder& order, Test takes,
                                      CornerMaps maps = CornerMaps::Stay) {
    assert(IsSoundMesh(source) && AreBelow(targets, VertexCount(source)));
    std::vector<int> kept = SelectNumbers(VertexCount(source), [&](int i) {
        const int vertex = VertexAt(&order, i);
        return targets[vertex] == vertex;
    });
    std::vector<int> newNumber(source.vertices.size());
    for (size_t i = 0; i < kept.size(); i++) {
        kept[i] = VertexAt(&order, kept[i]);
        newNumber[kept[i]] = static_cast<int>(i);
    }

    // The faces' corners in their new order and numbers.
    const auto faceAt = [&](int i) -> const ObjectFace& {
        return source.faces[order.faces.empty() ? i : order.faces[i]];
    };
    PackedArray<FaceVertices> corners(source.faces.size());
    ParallelFor(FaceCount(source), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectFace& face = faceAt(i);
            corners[i] = {newNumber[targets[face.n0]], newNumber[targets[face.n1]],
                          newNumber[targets[face.n2]]};
        }
    });
    const std::vector<int> faces =
        SelectNumbers(FaceCount(source), [&](int i) { return takes(corners[i]); });

    auto result = std::make_unique<Object3D>();
    CopyObjectHeader(*result, source);
    CopyVertices(*result, source, kept);
    ResizeLarge(result->faces, faces.size());
    ParallelFor(FaceCount(*result), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            ObjectFace& face = result->faces[i];
            face = faceAt(faces[i]);
            for (int corner = 0; corner < 3 && maps == CornerMaps::OfVertices; corner++) {
                const ObjectVertex& vertex = source.vertices[Corner(face, corner)];
                face.map[corner] = {vertex.u, vertex.v};
            }
            const auto [a, b, c] = corners[faces[i]];
            SetFaceIndices(face, a, b, c);
            face.neighbour = {-1, -1, -1};
        }
    });
    return result;
}

bool HasThreeCorners(const FaceVertices& corners) {
    return corners[0] != corners[1] && corners[1] != corners[2] && corners[2] != corners[0];
}

std::unique_ptr<Object3D> WeldWithinTags(const Object3D& source, float scale, bool twoMaps) {
    const AxisOrder order = FindOrderAlongLongestAxis(source);
    WeldRules rules = {.inAllKeys = true};
    rules.distanceSquared = TINY_EPSILON * scale;
    // About a texel: parts that are neighbours on an atlas keep vertices of their own.
    constexpr float sameMap = 0.001f;
    rules.mapDistanceSquared = sameMap * sameMap;
    if (twoMaps) {
        rules.secondMapDistanceSquared = rules.mapDistanceSquared;
    }
    rules.groups = GroupByFaceTag(source, order);
    rules.order = &order;
    auto result = BuildWelded(source, FindWeldTargets(source, rules), order, HasThreeCorners);
    ComputeVertexNormals(*result);
    return result;
}

// When any face is chosen, only the vertices of such faces look for others.
template <typename IsChosen>
WeldRules RulesForChosenFaces(const Object3D& source, float distance, float mapDistance,
                              IsChosen isChosen) {
    WeldRules rules = {.inAllKeys = true};
    rules.distanceSquared = distance * distance;
    rules.mapDistanceSquared = mapDistance < 0 ? 1000000 : mapDistance * mapDistance;
    if (std::ranges::any_of(source.faces, isChosen)) {
        rules.looks.assign(source.vertices.size(), 0);
        for (const ObjectFace& face : source.faces) {
            if (isChosen(face)) {
                rules.looks[face.n0] = rules.looks[face.n1] = rules.looks[face.n2] = 1;
            }
        }
    }
    return rules;
}

} // namespace

std::vector<int> FindWeldTargets(const Object3D& object, const WeldRules& rules) {
    assert(rules.groups.empty() || rules.groups.size() == object.vertices.size());
    assert(rules.looks.empty() || rules.looks.size() == object.vertices.size());
    assert(rules.order == nullptr || rules.order->vertices.empty() ||
           rules.order->vertices.size() == object.vertices.size());
    const int vertexCount = VertexCount(object);
    std::vector<int> targets(vertexCount);
    std::iota(targets.begin(), targets.end(), 0);
    if (!(rules.distanceSquared > 0)) {
        return targets;
    }

    // Until the end the targets are places in the order of the search.
    PackedArray<WeldPoint> points = PackPoints(object, rules);
    const bool comparesKeys = rules.inAllKeys && !object.keys.empty();
    const bool equalsGoTogether =
        rules.looks.empty() && !ComparesSecondMaps(rules) && !rules.lastMatch && !comparesKeys;
    PackedArray<int> firstEquals; // of all points, when only these are left in `points`
    if (equalsGoTogether && rules.order != nullptr && !rules.order->slices.empty()) {
        firstEquals = FindFirstEquals(points, rules.order->slices);
        const std::vector<int> places =
            SelectNumbers(vertexCount, [&](int place) { return firstEquals[place] == place; });
        PackedArray<WeldPoint> different(places.size());
        ParallelFor(static_cast<int>(places.size()), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                different[i] = points[places[i]];
            }
        });
        points = std::move(different);
    }
    CellGrid grid = MakeGrid(points, rules, TypicalEdge(object));
    const auto matches = [&](const WeldPoint& a, const WeldPoint& b) {
        return Vec3LengthSquared(a.position - b.position) < rules.distanceSquared &&
               IsWithin(a.map, b.map, rules.mapDistanceSquared) && a.group == b.group &&
               (!ComparesSecondMaps(rules) || SecondMapsMatch(object, rules, a, b)) &&
               (!comparesKeys || MeetInKeys(object, rules, a, b));
    };
    PackedArray<int> sureTargets(vertexCount);
    if (equalsGoTogether) {
        FindSureTargets(grid, matches, sureTargets);
    } else {
        std::ranges::fill(sureTargets, -1);
    }

    // Points that stay move to the front of their group, and attract others from there.
    std::vector<int> stayCount(grid.groups.GroupCount());
    const auto findTarget = [&](const WeldPoint& point) {
        int match = rules.lastMatch ? -1 : point.place;
        grid.ForGroupsAround(point, [&](int group) {
            for (const WeldPoint& other : grid.groups[group].first(stayCount[group])) {
                if (matches(point, other)) {
                    match = rules.lastMatch ? std::max(match, other.place)
                                            : std::min(match, other.place);
                }
            }
        });
        return match < 0 ? point.place : match;
    };
    for (const WeldPoint& point : points) {
        const int place = point.place;
        if (sureTargets[place] >= 0) {
            targets[place] = targets[sureTargets[place]];
            continue;
        }
        if (rules.looks.empty() || rules.looks[VertexAt(rules.order, place)]) {
            targets[place] = findTarget(point);
        }
        if (targets[place] == place) {
            const int group = grid.GroupOf(point);
            grid.groups.items[grid.groups.first[group] + stayCount[group]++] = point;
        }
    }

    assert(std::ranges::all_of(targets, [&](int target) { return targets[target] == target; }));
    if (rules.order == nullptr || rules.order->vertices.empty()) {
        return targets;
    }
    std::vector<int> byNumber(vertexCount);
    ParallelFor(vertexCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const int target = targets[firstEquals.empty() ? i : firstEquals[i]];
            byNumber[rules.order->vertices[i]] = rules.order->vertices[target];
        }
    });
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
    WeldRules rules = {.inAllKeys = true};
    rules.distanceSquared = positionTolerance * positionTolerance;
    rules.mapDistanceSquared = mapTolerance * mapTolerance;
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

std::unique_ptr<Object3D> MergeCloseVertices(const Object3D& source, float distance,
                                             float uvDistance, bool keepFaceIds) {
    if (!keepFaceIds || HasInvalidGeometry(source)) {
        const std::unique_ptr<Object3D> prepared = CopyWholeObject(source);
        for (int i = 0; i < FaceCount(*prepared) && !keepFaceIds; i++) {
            prepared->faces[i].index = i;
        }
        RemoveInvalidGeometry(*prepared);
        return MergeCloseVertices(*prepared, distance, uvDistance, true);
    }
    const AxisOrder order = FindOrderAlongLongestAxis(source);
    WeldRules rules = RulesForChosenFaces(source, distance, uvDistance,
                                          [](const ObjectFace& face) { return face.mark != 0; });
    rules.order = &order;
    auto result = BuildWelded(source, FindWeldTargets(source, rules), order, HasThreeCorners);
    if (result->faces.empty()) {
        return nullptr;
    }
    ComputeVertexNormals(*result);
    return result;
}

std::unique_ptr<Object3D> MergeVerticesByPlace(const Object3D& source, float distance) {
    if (HasInvalidGeometry(source)) {
        const std::unique_ptr<Object3D> prepared = CopyWholeObject(source);
        RemoveInvalidGeometry(*prepared);
        return MergeVerticesByPlace(*prepared, distance);
    }
    const AxisOrder order = FindOrderAlongLongestAxis(source);
    WeldRules rules;
    rules.distanceSquared = distance * distance;
    rules.order = &order;
    auto result = BuildWelded(source, FindWeldTargets(source, rules), order, HasThreeCorners,
                              CornerMaps::OfVertices);
    if (result->faces.empty()) {
        return nullptr;
    }
    ComputeVertexNormals(*result);
    return result;
}

std::unique_ptr<Object3D> MergeCloseVerticesWith(const Object3D& source, float distance,
                                                 float uvDistance) {
    return MergeCloseVertices(source, distance, uvDistance, true);
}

std::unique_ptr<Object3D> MergeCloseVerticesDefault(const Object3D& source) {
    constexpr float smallest = 1e-7f;
    const ObjectBounds bounds = VertexBounds(source);
    // Small objects have short edges.
    const float size = std::max(smallest, std::min(1.0f, Vec3Length(bounds.max - bounds.min)));
    return MergeCloseVertices(source, size * TINY_EPSILON, 0.001f, true);
}

std::unique_ptr<Object3D> WeldVerticesKeepFaces(const Object3D& source, float positionTolerance,
                                                float mapTolerance) {
    if (source.faces.empty()) {
        return nullptr;
    }
    const WeldRules rules =
        RulesForChosenFaces(source, positionTolerance, mapTolerance,
                            [](const ObjectFace& face) { return face.tag != 0; });
    return BuildWelded(source, FindWeldTargets(source, rules), AxisOrder(),
                       [](const FaceVertices&) { return true; });
}

std::unique_ptr<Object3D> ClusterVerticesOnGrid(const Object3D& source, float cell) {
    assert(cell > 0);
    // A whole number of cells per unit, except for cells that are larger than one.
    const float cellsPerUnit = cell > 1 ? 1 / cell : static_cast<float>(TruncateToInt(1 / cell));
    std::unordered_map<std::array<int, 3>, int, CellHash> firstInCell;
    firstInCell.reserve(source.vertices.size());
    std::vector<int> targets(source.vertices.size());
    for (int i = 0; i < VertexCount(source); i++) {
        const Vec3 scaled = Position(source.vertices[i]) * cellsPerUnit;
        const std::array<int, 3> key = {TruncateToInt(scaled.x), TruncateToInt(scaled.y),
                                        TruncateToInt(scaled.z)};
        targets[i] = firstInCell.try_emplace(key, i).first->second;
    }
    return BuildWelded(source, targets, AxisOrder(), [](const FaceVertices& corners) {
        return corners[0] != corners[1] || corners[1] != corners[2];
    });
}

std::unique_ptr<Object3D> ClusterVerticesDefault(const Object3D& source) {
    return ClusterVerticesOnGrid(source, SMALL_EPSILON);
}
