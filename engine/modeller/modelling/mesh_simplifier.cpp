#include "engine/modeller/modelling/mesh_simplifier.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <limits>
#include <span>

#include "engine/math/joined_items.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"

namespace {

PlaneQuadric operator+(const PlaneQuadric& a, const PlaneQuadric& b) {
    return {a.aa + b.aa, a.ab + b.ab, a.ac + b.ac, a.ad + b.ad, a.bb + b.bb,
            a.bc + b.bc, a.bd + b.bd, a.cc + b.cc, a.cd + b.cd, a.dd + b.dd};
}

struct WeightedPlane {
    Real3 normal;
    double distance = 0, weight = 0;
};

WeightedPlane PlaneThrough(const Real3& point, const Real3& normal, double weight) {
    return {normal, -Dot(normal, point), weight};
}

PlaneQuadric QuadricOf(const WeightedPlane& plane) {
    const auto& [normal, d, weight] = plane;
    const Real3 n = normal * weight;
    return {n.x * normal.x, n.x * normal.y, n.x * normal.z, n.x * d, n.y * normal.y,
            n.y * normal.z, n.y * d,        n.z * normal.z, n.z * d, weight * d * d};
}

// Of all its planes.
double WeightOf(const PlaneQuadric& q) {
    return q.aa + q.bb + q.cc;
}

double QuadricError(const PlaneQuadric& q, const Real3& p) {
    return q.aa * p.x * p.x + q.bb * p.y * p.y + q.cc * p.z * p.z + q.dd +
           2 * (q.ab * p.x * p.y + q.ac * p.x * p.z + q.bc * p.y * p.z + q.ad * p.x + q.bd * p.y +
                q.cd * p.z);
}

struct Collapse {
    Real3 position;
    double error = 0;
};

// The ends and the middle of the edge stand in where the planes meet in no clear point near it.
Collapse CollapseError(const SimplifierVertex& a, const SimplifierVertex& b) {
    constexpr double clearest = 1e-4;
    const PlaneQuadric q = a.quadric + b.quadric;
    const Real3 middle = (a.position + b.position) * 0.5;
    const double minorX = q.bb * q.cc - q.bc * q.bc, minorY = q.ac * q.bc - q.ab * q.cc,
                 minorZ = q.ab * q.bc - q.ac * q.bb;
    const double determinant = q.aa * minorX + q.ab * minorY + q.ac * minorZ;
    const double size = q.aa + q.bb + q.cc;
    if (!(a.border && b.border) && determinant > clearest * size * size * size) {
        const double inverse = -1 / determinant;
        const Real3 best = {inverse * (minorX * q.ad + minorY * q.bd + minorZ * q.cd),
                            inverse * (minorY * q.ad + (q.aa * q.cc - q.ac * q.ac) * q.bd +
                                       (q.ab * q.ac - q.aa * q.bc) * q.cd),
                            inverse * (minorZ * q.ad + (q.ab * q.ac - q.aa * q.bc) * q.bd +
                                       (q.aa * q.bb - q.ab * q.ab) * q.cd)};
        const Real3 edge = b.position - a.position, way = best - middle;
        if (Dot(way, way) <= Dot(edge, edge)) {
            return {best, std::max(QuadricError(q, best), 0.0)};
        }
    }
    Collapse best = {middle, QuadricError(q, middle)};
    for (const Real3& end : {a.position, b.position}) {
        const double error = QuadricError(q, end);
        best = error < best.error ? Collapse{end, error} : best;
    }
    best.error = std::max(best.error, 0.0);
    return best;
}

float EdgeError(const MeshSimplifier& simplifier, const SimplifierTriangle& triangle, int edge) {
    const SimplifierVertex& a = simplifier.vertices[triangle.vertices[edge]];
    const SimplifierVertex& b = simplifier.vertices[triangle.vertices[(edge + 1) % 3]];
    // An edge from the border inwards never collapses.
    if (a.border != b.border || a.pinned || b.pinned) {
        return std::numeric_limits<float>::max();
    }
    const double error = CollapseError(a, b).error;
    return error <= a.largestError * (WeightOf(a.quadric) + WeightOf(b.quadric))
               ? static_cast<float>(error)
               : std::numeric_limits<float>::max();
}

void MeasureTriangle(const MeshSimplifier& simplifier, SimplifierTriangle& triangle) {
    for (int edge = 0; edge < 3; edge++) {
        triangle.errors[edge] = EdgeError(simplifier, triangle, edge);
    }
}

// A corner of a triangle.
struct Reference {
    int triangle, corner;
};

// The corners of all triangles that are left, by their vertices.
struct References {
    PackedArray<FaceVertices> vertices; // of the triangles
    GroupedItems<Reference> corners;

    std::span<const Reference> operator[](int vertex) const { return corners[vertex]; }
};

References FindReferences(const MeshSimplifier& simplifier) {
    const std::vector<SimplifierTriangle>& triangles = simplifier.triangles;
    References references;
    references.vertices.resize(triangles.size());
    ParallelFor(static_cast<int>(triangles.size()), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            references.vertices[i] =
                triangles[i].deleted ? FaceVertices{-1, -1, -1} : triangles[i].vertices;
        }
    });
    references.corners = GroupItems({references.vertices.data()->data(), triangles.size() * 3},
                                    static_cast<int>(simplifier.vertices.size()), [](int corner) {
                                        return Reference{corner / 3, corner % 3};
                                    });
    return references;
}

// Whether the mesh goes on across an edge with the same texture and map coordinates.
bool ContinuesAcross(const Object3D& object, const ObjectFace& face, int edge) {
    const ObjectFace& other = object.faces[face.neighbour[edge]];
    const auto mapAt = [&](int vertex) {
        return other.map[vertex == other.n0 ? 0 : vertex == other.n1 ? 1 : 2];
    };
    const int next = (edge + 1) % 3;
    return face.nt == other.nt && face.nt2 == other.nt2 &&
           mapAt(Corner(face, edge)) == face.map[edge] &&
           mapAt(Corner(face, next)) == face.map[next];
}

// Borders and seams have planes of their own, upright on their faces, so that they keep their line.
void AddBorders(MeshSimplifier& simplifier) {
    constexpr double borderWeight = 10, seamWeight = 1;
    const Object3D& object = *simplifier.object;
    struct FaceEdge {
        int face, edge;
    };
    const auto edges = CollectInOrder<FaceEdge>(
        FaceCount(object), parallelGrain, [&](int begin, int end, std::vector<FaceEdge>& found) {
            for (int i = begin; i < end; i++) {
                const ObjectFace& face = object.faces[i];
                for (int edge = 0; edge < 3; edge++) {
                    if (face.neighbour[edge] < 0 || !ContinuesAcross(object, face, edge)) {
                        found.push_back({i, edge});
                    }
                }
            }
        });
    for (const auto& [number, edge] : edges) {
        const ObjectFace& face = object.faces[number];
        const bool isOpen = face.neighbour[edge] < 0;
        SimplifierVertex& a = simplifier.vertices[Corner(face, edge)];
        SimplifierVertex& b = simplifier.vertices[Corner(face, (edge + 1) % 3)];
        a.border |= isOpen;
        b.border |= isOpen;
        const Real3 way = b.position - a.position;
        const PlaneQuadric plane =
            QuadricOf(PlaneThrough(a.position, Unit(Cross(way, Real3(face.normal))),
                                   Dot(way, way) * (isOpen ? borderWeight : seamWeight)));
        a.quadric = a.quadric + plane;
        b.quadric = b.quadric + plane;
    }
}

// Each look at a vertex takes as long as it has triangles: those with more than this many stay.
constexpr int largestFan = 256;

// Collapses edges within one pass. Touches nothing but the triangles at the ends of the edge, and
// looks at nothing else but their vertices.
class Collapser {
public:
    Collapser(MeshSimplifier& simplifier, const References& references, float limit)
        : simplifier(simplifier), references(references), limit(limit) {}

    // Returns how many triangles went.
    int TryEdgesOf(std::span<const int> numbers) {
        int gone = 0;
        for (size_t i = 0; i < numbers.size(); i++) {
            FetchForLater(numbers.subspan(i));
            gone += TryEdgesOf(numbers[i]);
        }
        return gone;
    }

    int TryEdgesOf(int number) {
        const SimplifierTriangle& triangle = simplifier.triangles[number];
        if (triangle.deleted || triangle.dirty) {
            return 0;
        }
        std::array<std::pair<float, int>, 3> edges;
        for (int edge = 0; edge < 3; edge++) {
            edges[edge] = {triangle.errors[edge], edge};
        }
        std::ranges::sort(edges);
        const FaceVertices vertices = triangle.vertices;
        for (const auto& [error, edge] : edges) {
            if (error <= limit) {
                if (const int gone = TryCollapse(vertices[edge], vertices[(edge + 1) % 3])) {
                    return gone;
                }
            }
        }
        return 0;
    }

    // The next triangles lie anywhere in memory, and waiting for it would take most of the time.
    void FetchForLater(std::span<const int> next) const {
        constexpr size_t triangleAhead = 12, cornersAhead = 8, aroundAhead = 4;
        const std::vector<SimplifierTriangle>& triangles = simplifier.triangles;
        if (next.size() <= triangleAhead) {
            return;
        }
        __builtin_prefetch(&triangles[next[triangleAhead]]);
        if (const SimplifierTriangle& triangle = triangles[next[cornersAhead]]; !triangle.dirty) {
            for (const int vertex : triangle.vertices) {
                __builtin_prefetch(references[vertex].data());
                __builtin_prefetch(&simplifier.vertices[vertex]);
            }
        }
        if (const SimplifierTriangle& triangle = triangles[next[aroundAhead]]; !triangle.dirty) {
            for (const int vertex : triangle.vertices) {
                for (const Reference& at : references[vertex]) {
                    __builtin_prefetch(&triangles[at.triangle]);
                }
            }
        }
    }

private:
    struct MapPair {
        Vec2 before, after;
    };

    int TryCollapse(int a, int b) {
        if (references[a].size() + references[b].size() > largestFan) {
            return 0;
        }
        const int vanishing = CountVanishing(a, b);
        if (vanishing < 1 || CountCommonNeighbours(a, b) != vanishing ||
            IsTetrahedron(a, b, vanishing)) {
            return 0;
        }
        const Real3 target = CollapseError(simplifier.vertices[a], simplifier.vertices[b]).position;
        if (Flips(target, a, b) || Flips(target, b, a)) {
            return 0;
        }
        MoveMaps(target, a, b);
        SimplifierVertex& vertex = simplifier.vertices[a];
        vertex.position = target;
        vertex.quadric = vertex.quadric + simplifier.vertices[b].quadric;
        vertex.moved = true;
        for (const int end : {a, b}) {
            for (const auto& [number, corner] : references[end]) {
                SimplifierTriangle& triangle = simplifier.triangles[number];
                triangle.vertices[corner] = a;
                triangle.dirty = true;
            }
        }
        for (const auto& [number, corner] : references[b]) {
            SimplifierTriangle& triangle = simplifier.triangles[number];
            const auto& [v0, v1, v2] = triangle.vertices;
            triangle.deleted |= v0 == v1 || v1 == v2 || v2 == v0;
        }
        return vanishing;
    }

    static bool HasVertex(const SimplifierTriangle& triangle, int vertex) {
        return std::ranges::find(triangle.vertices, vertex) != triangle.vertices.end();
    }

    int CountVanishing(int a, int b) const {
        return static_cast<int>(std::ranges::count_if(references[a], [&](const Reference& at) {
            const SimplifierTriangle& triangle = simplifier.triangles[at.triangle];
            return !triangle.deleted && HasVertex(triangle, b);
        }));
    }

    // More of them than vanishing triangles: the mesh would hang together by a single edge.
    int CountCommonNeighbours(int a, int b) {
        for (const int end : {a, b}) {
            std::vector<int>& around = neighbours[end == a ? 0 : 1];
            around.clear();
            for (const Reference& at : references[end]) {
                const SimplifierTriangle& triangle = simplifier.triangles[at.triangle];
                for (const int vertex : triangle.vertices) {
                    if (!triangle.deleted && vertex != a && vertex != b) {
                        around.push_back(vertex);
                    }
                }
            }
            std::ranges::sort(around);
            around.erase(std::unique(around.begin(), around.end()), around.end());
        }
        return static_cast<int>(std::ranges::count_if(neighbours[0], [&](int vertex) {
            return std::ranges::binary_search(neighbours[1], vertex);
        }));
    }

    // It would end as two triangles back to back. Asks about the neighbours that were just counted.
    bool IsTetrahedron(int a, int b, int vanishing) const {
        return vanishing == 2 && neighbours[0].size() == 2 && neighbours[1].size() == 2 &&
               !simplifier.vertices[a].border && !simplifier.vertices[b].border;
    }

    bool Flips(const Real3& target, int moved, int other) const {
        constexpr double narrowest = 0.999, leastDot = 0.1;
        return std::ranges::any_of(references[moved], [&](const Reference& at) {
            const SimplifierTriangle& triangle = simplifier.triangles[at.triangle];
            if (triangle.deleted || HasVertex(triangle, other)) {
                return false;
            }
            const Real3 side1 =
                Unit(simplifier.vertices[triangle.vertices[(at.corner + 1) % 3]].position - target);
            const Real3 side2 =
                Unit(simplifier.vertices[triangle.vertices[(at.corner + 2) % 3]].position - target);
            const Real3 normal = Unit(Cross(side2, side1));
            const bool hadArea = Vec3LengthSquared(triangle.normal) > 0;
            return std::abs(Dot(side1, side2)) > narrowest ||
                   (hadArea && Dot(normal, Real3(triangle.normal)) < leastDot);
        });
    }

    // The map coordinates that a triangle has at a point near it.
    Vec2 MapAt(const SimplifierTriangle& triangle, const Real3& point, Vec2 fallback) const {
        constexpr double farthest = 0.25; // beyond the triangle, as a part of it
        const Real3 origin = simplifier.vertices[triangle.vertices[0]].position;
        const Real3 side1 = simplifier.vertices[triangle.vertices[1]].position - origin;
        const Real3 side2 = simplifier.vertices[triangle.vertices[2]].position - origin;
        const Real3 way = point - origin;
        const double d11 = Dot(side1, side1), d12 = Dot(side1, side2), d22 = Dot(side2, side2);
        const double d1 = Dot(way, side1), d2 = Dot(way, side2);
        const double area = d11 * d22 - d12 * d12;
        const double part1 = (d22 * d1 - d12 * d2) / area, part2 = (d11 * d2 - d12 * d1) / area;
        const double part0 = 1 - part1 - part2;
        if (!(std::min({part0, part1, part2}) >= -farthest)) {
            return fallback;
        }
        return triangle.maps[0] * static_cast<float>(part0) +
               triangle.maps[1] * static_cast<float>(part1) +
               triangle.maps[2] * static_cast<float>(part2);
    }

    // Corners that had the same coordinates go on having the same.
    void MoveMaps(const Real3& target, int a, int b) {
        for (std::vector<MapPair>& pairs : mapPairs) {
            pairs.clear();
        }
        const Real3 start = simplifier.vertices[a].position;
        const Real3 way = simplifier.vertices[b].position - start;
        const double fraction =
            std::clamp(Dot(target - start, way) / std::max(Dot(way, way), 1e-300), 0.0, 1.0);
        const auto find = [](const std::vector<MapPair>& pairs, Vec2 before) {
            return std::ranges::find(pairs, before, &MapPair::before);
        };
        // Where both ends meet in a vanishing triangle, their map goes on as one.
        for (const auto& [number, corner] : references[a]) {
            const SimplifierTriangle& triangle = simplifier.triangles[number];
            if (triangle.deleted || !HasVertex(triangle, b)) {
                continue;
            }
            const auto cornerOfB =
                std::ranges::find(triangle.vertices, b) - triangle.vertices.begin();
            const std::array<Vec2, 2> ends = {triangle.maps[corner], triangle.maps[cornerOfB]};
            const auto known0 = find(mapPairs[0], ends[0]), known1 = find(mapPairs[1], ends[1]);
            Vec2 after = MapAt(triangle, target,
                               ends[0] + (ends[1] - ends[0]) * static_cast<float>(fraction));
            after = known0 != mapPairs[0].end()   ? known0->after
                    : known1 != mapPairs[1].end() ? known1->after
                                                  : after;
            mapPairs[0].push_back({ends[0], after});
            mapPairs[1].push_back({ends[1], after});
        }
        for (int side = 0; side < 2; side++) {
            for (const auto& [number, corner] : references[side == 0 ? a : b]) {
                SimplifierTriangle& triangle = simplifier.triangles[number];
                if (triangle.deleted || HasVertex(triangle, side == 0 ? b : a)) {
                    continue;
                }
                const Vec2 before = triangle.maps[corner];
                auto known = find(mapPairs[side], before);
                if (known == mapPairs[side].end()) {
                    mapPairs[side].push_back({before, MapAt(triangle, target, before)});
                    known = mapPairs[side].end() - 1;
                }
                triangle.maps[corner] = known->after;
            }
        }
    }

    MeshSimplifier& simplifier;
    const References& references;
    float limit;                                // of the errors that it takes
    std::array<std::vector<int>, 2> neighbours; // of both ends
    std::array<std::vector<MapPair>, 2> mapPairs;
};

// One pass over the triangles whose edges may collapse. They are tried as if one after the other,
// but on all processors: each of a batch claims its vertices, and goes ahead if nobody before it
// has claimed one of them or of those around them ("deterministic reservations"). The others are
// tried again.
class Pass {
public:
    Pass(MeshSimplifier& simplifier, const References& references, float limit)
        : simplifier(simplifier), references(references), limit(limit) {}

    // Returns how many triangles went: as many as wanted, or one or two more.
    int TryEdgesOf(std::span<const int> candidates, int wanted) {
        constexpr size_t largestBatch = 32768;
        constexpr int mostTaken = 4; // triangles by a collapse, on average; usually two
        Collapser collapser(simplifier, references, limit);
        int gone = 0;
        while (!candidates.empty() && gone < wanted) {
            const size_t size = std::min(
                {largestBatch, candidates.size(), size_t{1} * (wanted - gone) / mostTaken});
            if (size < smallestBatch) {
                gone += collapser.TryEdgesOf(candidates[0]);
                candidates = candidates.subspan(1);
                continue;
            }
            waiting.assign(candidates.begin(), candidates.begin() + static_cast<int64_t>(size));
            candidates = candidates.subspan(size);
            size_t before = 2 * size;
            // Where each one waits for the one before it, this thread is quicker alone.
            while (WorkerCount() > 1 && waiting.size() >= smallestBatch &&
                   waiting.size() < before - before / 8) {
                before = waiting.size();
                gone += TryUnclaimed();
            }
            gone += collapser.TryEdgesOf(waiting);
        }
        return gone;
    }

private:
    static constexpr size_t smallestBatch = 512;
    static constexpr int grain = 256, done = -1;

    void Claim(int triangle, uint64_t claim) {
        for (const int vertex : references.vertices[triangle]) {
            const std::atomic_ref<uint64_t> shared(claims[vertex]);
            uint64_t other = shared.load(std::memory_order_relaxed);
            while (claim < other &&
                   !shared.compare_exchange_weak(other, claim, std::memory_order_relaxed)) {
            }
        }
    }

    bool IsFirst(int triangle, uint64_t claim) const {
        const auto isFree = [&](int vertex) { return vertex < 0 || claims[vertex] >= claim; };
        return std::ranges::all_of(references.vertices[triangle], [&](int vertex) {
            // Vertices with larger fans stay as they are.
            return references[vertex].size() > largestFan ||
                   std::ranges::all_of(references[vertex], [&](const Reference& at) {
                       return std::ranges::all_of(references.vertices[at.triangle], isFree);
                   });
        });
    }

    int TryUnclaimed() {
        if (claims.empty()) {
            claims.assign(simplifier.vertices.size(), ~uint64_t{0});
        }
        const auto count = static_cast<int>(waiting.size());
        // Later rounds have lower numbers, which overrule old claims.
        const uint64_t round = uint64_t{--roundsLeft} << 32;
        ParallelFor(count, grain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                const SimplifierTriangle& triangle = simplifier.triangles[waiting[i]];
                if (triangle.deleted || triangle.dirty) {
                    waiting[i] = done;
                } else {
                    Claim(waiting[i], round + i);
                }
            }
        });
        std::atomic<int> gone = 0;
        ParallelFor(count, grain, [&](int begin, int end) {
            Collapser collapser(simplifier, references, limit);
            int goneHere = 0;
            for (int i = begin; i < end; i++) {
                if (waiting[i] != done && IsFirst(waiting[i], round + i)) {
                    goneHere += collapser.TryEdgesOf(waiting[i]);
                    waiting[i] = done;
                }
            }
            gone += goneHere;
        });
        std::erase(waiting, done);
        return gone;
    }

    MeshSimplifier& simplifier;
    const References& references;
    float limit;
    std::vector<int> waiting;
    std::vector<uint64_t> claims; // of the vertices: the round, and who claims it there
    uint32_t roundsLeft = ~uint32_t{0};
};

// The triangles whose edges may collapse now, the cheapest first.
std::vector<int> FindCandidates(const MeshSimplifier& simplifier, int wantedCollapses, float reach,
                                float& limit) {
    // By the upper bits of their errors, which are in order like the numbers themselves.
    constexpr int lowerBits = 15, groupCount = 1 << (31 - lowerBits);
    const std::vector<SimplifierTriangle>& triangles = simplifier.triangles;
    const auto errorOf = [&](int i) { return std::ranges::min(triangles[i].errors); };
    const auto groupOf = [](float error) {
        return static_cast<int>(std::bit_cast<uint32_t>(error) >> lowerBits);
    };
    PackedArray<int> groupNumbers(triangles.size());
    ParallelFor(static_cast<int>(triangles.size()), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const float error = errorOf(i);
            groupNumbers[i] = triangles[i].deleted || triangles[i].locked ||
                                      !(error < std::numeric_limits<float>::max())
                                  ? -1
                                  : groupOf(error);
        }
    });
    struct Candidate {
        float error;
        int triangle;
        auto operator<=>(const Candidate&) const = default;
    };
    GroupedItems<Candidate> groups = GroupItems(groupNumbers, groupCount, [&](int i) {
        return Candidate{errorOf(i), i};
    });
    const auto sortGroup = [&](int group) {
        std::sort(groups.items.begin() + groups.first[group],
                  groups.items.begin() + groups.first[group + 1]);
    };

    // Two triangles share each edge.
    const size_t wanted = static_cast<size_t>(wantedCollapses) * 2;
    int groupsTaken = groupCount;
    if (wanted < groups.items.size()) {
        const auto behind = std::ranges::upper_bound(groups.first, static_cast<int>(wanted));
        sortGroup(static_cast<int>(behind - groups.first.begin()) - 1);
        limit = std::max(limit, groups.items[wanted].error * reach);
        groupsTaken = std::min(groupOf(limit) + 1, groupCount);
    } else {
        limit = std::numeric_limits<float>::max() / 2;
    }
    ParallelFor(groupsTaken, 16, [&](int begin, int end) {
        for (int group = begin; group < end; group++) {
            sortGroup(group);
        }
    });
    std::vector<int> candidates;
    candidates.reserve(groups.first[groupsTaken]);
    for (int i = 0; i < groups.first[groupsTaken] && groups.items[i].error <= limit; i++) {
        candidates.push_back(groups.items[i].triangle);
    }
    return candidates;
}

} // namespace

void LoadSimplifier(MeshSimplifier& simplifier, Object3D& object, bool lockBorderFaces) {
    assert(IsSoundMesh(object));
    BuildFaceNeighbours(object);
    const ObjectBounds bounds = VertexBounds(object);
    const Vec3 size = bounds.max - bounds.min;
    const float longest = std::max({size.x, size.y, size.z});
    simplifier.object = &object;
    simplifier.centre = bounds.min + size * 0.5f;
    simplifier.scale = longest > 0 ? longest : 1;

    ResizeLarge(simplifier.vertices, object.vertices.size());
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            SimplifierVertex& vertex = simplifier.vertices[i];
            vertex.position = (Real3(Position(object.vertices[i])) - Real3(simplifier.centre)) *
                              (1 / simplifier.scale);
            vertex.source = i;
        }
    });
    const bool takesAll =
        std::ranges::none_of(object.faces, [](const ObjectFace& face) { return face.mark != 0; });
    ResizeLarge(simplifier.triangles, object.faces.size());
    PackedArray<WeightedPlane> planes(object.faces.size());
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectFace& face = object.faces[i];
            SimplifierTriangle& triangle = simplifier.triangles[i];
            triangle.vertices = {face.n0, face.n1, face.n2};
            triangle.normal = face.normal;
            triangle.maps = face.map;
            triangle.source = i;
            triangle.locked =
                lockBorderFaces && std::ranges::any_of(face.neighbour, [](int n) { return n < 0; });
            const Real3 corner = simplifier.vertices[face.n0].position;
            const Real3 across = Cross(simplifier.vertices[face.n2].position - corner,
                                       simplifier.vertices[face.n1].position - corner);
            planes[i] = PlaneThrough(corner, Unit(across), Length(across));
        }
    });
    const References references = FindReferences(simplifier);
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            SimplifierVertex& vertex = simplifier.vertices[i];
            for (const Reference& at : references[i]) {
                vertex.quadric = vertex.quadric + QuadricOf(planes[at.triangle]);
                vertex.pinned |= !takesAll && object.faces[at.triangle].mark == 0;
            }
        }
    });
    AddBorders(simplifier);
}

void KeepShapeOfParts(MeshSimplifier& simplifier) {
    constexpr double largestShare = 0.25; // of the thickness
    constexpr double rounding = 1e-5;     // flat parts have no thickness
    std::vector<SimplifierVertex>& vertices = simplifier.vertices;
    JoinedItems joined(vertices.size());
    for (const SimplifierTriangle& triangle : simplifier.triangles) {
        const auto [a, b, c] = triangle.vertices;
        joined.Join(a, b);
        joined.Join(b, c);
    }
    struct Part {
        Real3 middle;         // times the area
        double area = 0;      // twice as much
        double thickness = 0; // mean distance of the faces' planes from the middle, times the area
    };
    std::vector<Part> parts(vertices.size()); // by their first vertex
    const auto forEachTriangle = [&](const auto& use) {
        for (const SimplifierTriangle& triangle : simplifier.triangles) {
            const auto [a, b, c] = triangle.vertices;
            const Real3 corner = vertices[a].position, side1 = vertices[b].position - corner,
                        side2 = vertices[c].position - corner;
            use(parts[joined.FirstOf(a)], corner + (side1 + side2) * (1 / 3.0),
                Cross(side1, side2));
        }
    };
    forEachTriangle([](Part& part, const Real3& middle, const Real3& across) {
        const double area = Length(across);
        part.middle = part.middle + middle * area;
        part.area += area;
    });
    forEachTriangle([](Part& part, const Real3& middle, const Real3& across) {
        part.thickness += std::abs(Dot(across, middle - part.middle * (1 / part.area)));
    });
    for (int i = 0; i < std::ssize(vertices); i++) {
        const Part& part = parts[joined.FirstOf(i)];
        const double distance = part.area > 0
                                    ? std::max(largestShare * part.thickness / part.area, rounding)
                                    : rounding;
        vertices[i].largestError = static_cast<float>(distance * distance);
    }
}

void SimplifyMesh(MeshSimplifier& simplifier, int targetCount, float aggressiveness) {
    assert(targetCount >= 0 && aggressiveness > 0);
    constexpr int mostPasses = 100;
    std::vector<SimplifierTriangle>& triangles = simplifier.triangles;
    // An edge only collapses where its pass has changed nothing yet, so errors hold for a pass.
    const auto measureChanged = [&] {
        ParallelFor(static_cast<int>(triangles.size()), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                SimplifierTriangle& triangle = triangles[i];
                if (triangle.dirty && !triangle.deleted) {
                    MeasureTriangle(simplifier, triangle);
                    triangle.dirty = false;
                }
            }
        });
    };
    float limit = 1e-16f;
    auto count = static_cast<int>(triangles.size());
    for (int i = 0; i < mostPasses && count > targetCount; i++) {
        measureChanged();
        const References references = FindReferences(simplifier);
        const std::vector<int> candidates =
            FindCandidates(simplifier, (count - targetCount + 1) / 2, aggressiveness / 5, limit);
        const int before = count;
        count -= Pass(simplifier, references, limit).TryEdgesOf(candidates, count - targetCount);
        if (count == before && limit >= std::numeric_limits<float>::max() / 2) {
            break;
        }
        // Where nothing gives way at this error, a larger one may do.
        limit = count > before - before / 100 ? limit * aggressiveness : limit;
    }
    std::erase_if(triangles, [](const SimplifierTriangle& triangle) { return triangle.deleted; });
}

std::unique_ptr<Object3D> BuildObjectFromSimplifier(const MeshSimplifier& simplifier) {
    const Object3D& source = *simplifier.object;
    auto result = std::make_unique<Object3D>();
    CopyObjectHeader(*result, source);

    // Vertices in the order in which the triangles use them.
    std::vector<int> numbers(simplifier.vertices.size(), -1), used;
    used.reserve(simplifier.triangles.size());
    for (const SimplifierTriangle& triangle : simplifier.triangles) {
        assert(!triangle.deleted);
        for (const int vertex : triangle.vertices) {
            if (numbers[vertex] < 0) {
                numbers[vertex] = static_cast<int>(used.size());
                used.push_back(vertex);
            }
        }
    }
    ResizeLarge(result->vertices, used.size());
    ParallelFor(VertexCount(*result), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const SimplifierVertex& vertex = simplifier.vertices[used[i]];
            ObjectVertex& copy = result->vertices[i];
            copy = source.vertices[vertex.source];
            copy.keyFlag = copy.tag = 0;
            if (vertex.moved) {
                SetPosition(copy,
                            Narrow(vertex.position * simplifier.scale + Real3(simplifier.centre)));
            }
        }
    });
    ResizeLarge(result->faces, simplifier.triangles.size());
    ParallelFor(FaceCount(*result), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const SimplifierTriangle& triangle = simplifier.triangles[i];
            const auto [a, b, c] = triangle.vertices;
            ObjectFace& face = result->faces[i];
            face = source.faces[triangle.source];
            SetFaceIndices(face, numbers[a], numbers[b], numbers[c]);
            face.map = triangle.maps;
            face.neighbour = {-1, -1, -1};
            face.tag = 0;
        }
    });
    SplitVerticesByFaceMaps(*result); // and their normals
    return result;
}
