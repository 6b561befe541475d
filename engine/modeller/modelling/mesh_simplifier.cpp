#include "engine/modeller/modelling/mesh_simplifier.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <limits>
#include <span>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"

namespace {

PlaneQuadric operator+(const PlaneQuadric& a, const PlaneQuadric& b) {
    return {a.aa + b.aa, a.ab + b.ab, a.ac + b.ac, a.ad + b.ad, a.bb + b.bb,
            a.bc + b.bc, a.bd + b.bd, a.cc + b.cc, a.cd + b.cd, a.dd + b.dd};
}

PlaneQuadric QuadricOf(const Real3& normal, const Real3& point, double weight) {
    const double d = -Dot(normal, point);
    const Real3 n = normal * weight;
    return {n.x * normal.x, n.x * normal.y, n.x * normal.z, n.x * d, n.y * normal.y,
            n.y * normal.z, n.y * d,        n.z * normal.z, n.z * d, weight * d * d};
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
    return a.border == b.border && !a.pinned && !b.pinned
               ? static_cast<float>(CollapseError(a, b).error)
               : std::numeric_limits<float>::max();
}

void MeasureTriangle(const MeshSimplifier& simplifier, SimplifierTriangle& triangle) {
    triangle.error =
        std::min({EdgeError(simplifier, triangle, 0), EdgeError(simplifier, triangle, 1),
                  EdgeError(simplifier, triangle, 2)});
}

// A corner of a triangle.
struct Reference {
    int triangle, corner;
};

// All corners by their vertices.
struct References {
    std::vector<int> first; // one more than there are vertices
    PackedArray<Reference> corners;

    std::span<const Reference> operator[](int vertex) const {
        return {corners.data() + first[vertex], corners.data() + first[vertex + 1]};
    }
};

void BuildReferences(References& references, const MeshSimplifier& simplifier) {
    std::vector<int>& first = references.first;
    first.assign(simplifier.vertices.size() + 2, 0);
    for (const SimplifierTriangle& triangle : simplifier.triangles) {
        for (const int vertex : triangle.vertices) {
            first[vertex + 2]++;
        }
    }
    for (size_t i = 2; i < first.size(); i++) {
        first[i] += first[i - 1];
    }
    references.corners.resize(simplifier.triangles.size() * 3);
    for (int i = 0; i < std::ssize(simplifier.triangles); i++) {
        for (int corner = 0; corner < 3; corner++) {
            const int vertex = simplifier.triangles[i].vertices[corner];
            references.corners[first[vertex + 1]++] = {i, corner};
        }
    }
    first.pop_back();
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
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            const bool isOpen = face.neighbour[edge] < 0;
            if (!isOpen && ContinuesAcross(object, face, edge)) {
                continue;
            }
            SimplifierVertex& a = simplifier.vertices[Corner(face, edge)];
            SimplifierVertex& b = simplifier.vertices[Corner(face, (edge + 1) % 3)];
            a.border |= isOpen;
            b.border |= isOpen;
            const Real3 way = b.position - a.position;
            const PlaneQuadric plane =
                QuadricOf(Unit(Cross(way, Real3(face.normal))), a.position,
                          Dot(way, way) * (isOpen ? borderWeight : seamWeight));
            a.quadric = a.quadric + plane;
            b.quadric = b.quadric + plane;
        }
    }
}

class Pass {
public:
    Pass(MeshSimplifier& simplifier, References& references)
        : simplifier(simplifier), references(references), seenBy(simplifier.vertices.size(), -1) {}

    // Returns how many triangles went.
    int TryEdgesOf(int number) {
        const SimplifierTriangle& triangle = simplifier.triangles[number];
        std::array<std::pair<float, int>, 3> edges;
        for (int edge = 0; edge < 3; edge++) {
            edges[edge] = {EdgeError(simplifier, triangle, edge), edge};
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

    float limit = 1e-16f; // of the errors that it takes

private:
    struct MapPair {
        Vec2 before, after;
    };

    int TryCollapse(int a, int b) {
        // Each look at such a vertex takes as long as it has triangles.
        constexpr size_t largestFan = 256;
        if (references[a].size() + references[b].size() > largestFan) {
            return 0;
        }
        const Real3 target = CollapseError(simplifier.vertices[a], simplifier.vertices[b]).position;
        const int vanishing = CountVanishing(a, b);
        if (vanishing < 1 || CountCommonNeighbours(a, b) != vanishing || Flips(target, a, b) ||
            Flips(target, b, a)) {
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
        for (const int end : {a, b}) {
            for (const auto& [number, corner] : references[end]) {
                SimplifierTriangle& triangle = simplifier.triangles[number];
                const auto& [v0, v1, v2] = triangle.vertices;
                triangle.deleted |= v0 == v1 || v1 == v2 || v2 == v0;
                if (!triangle.deleted) {
                    MeasureTriangle(simplifier, triangle);
                }
            }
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
        const int seen = 2 * stamp, counted = seen + 1;
        stamp++;
        int common = 0;
        for (const int end : {a, b}) {
            for (const Reference& at : references[end]) {
                const SimplifierTriangle& triangle = simplifier.triangles[at.triangle];
                for (const int vertex : triangle.vertices) {
                    if (triangle.deleted || vertex == a || vertex == b) {
                        continue;
                    }
                    if (end == a) {
                        seenBy[vertex] = seen;
                    } else if (seenBy[vertex] == seen) {
                        seenBy[vertex] = counted;
                        common++;
                    }
                }
            }
        }
        return common;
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
    References& references;
    std::vector<int> seenBy;
    int stamp = 0;
    std::array<std::vector<MapPair>, 2> mapPairs; // of both ends
};

// Triangles whose edges may collapse now, the cheapest first.
std::vector<uint64_t> FindCandidates(const MeshSimplifier& simplifier, int wantedCollapses,
                                     float reach, float& limit) {
    std::vector<uint64_t> candidates;
    candidates.reserve(simplifier.triangles.size());
    for (size_t i = 0; i < simplifier.triangles.size(); i++) {
        const SimplifierTriangle& triangle = simplifier.triangles[i];
        if (!triangle.locked && triangle.error < std::numeric_limits<float>::max()) {
            candidates.push_back(
                static_cast<uint64_t>(std::bit_cast<uint32_t>(triangle.error)) << 32 | i);
        }
    }
    // Two triangles share each edge.
    const size_t wanted = static_cast<size_t>(wantedCollapses) * 2;
    if (wanted < candidates.size()) {
        std::ranges::nth_element(candidates, candidates.begin() + static_cast<int64_t>(wanted));
        const float goal = std::bit_cast<float>(static_cast<uint32_t>(candidates[wanted] >> 32));
        limit = std::max(limit, goal * reach);
    } else {
        limit = std::numeric_limits<float>::max() / 2;
    }
    std::erase_if(candidates, [&](uint64_t candidate) {
        return std::bit_cast<float>(static_cast<uint32_t>(candidate >> 32)) > limit;
    });
    std::ranges::sort(candidates);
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

    simplifier.vertices.resize(object.vertices.size());
    for (int i = 0; i < VertexCount(object); i++) {
        SimplifierVertex& vertex = simplifier.vertices[i];
        vertex.position = (Real3(Position(object.vertices[i])) - Real3(simplifier.centre)) *
                          (1 / simplifier.scale);
        vertex.source = i;
    }
    const bool takesAll =
        std::ranges::none_of(object.faces, [](const ObjectFace& face) { return face.mark != 0; });
    simplifier.triangles.resize(object.faces.size());
    for (int i = 0; i < FaceCount(object); i++) {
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
        const double area = Length(across);
        const PlaneQuadric plane = QuadricOf(Unit(across), corner, area);
        for (const int vertex : triangle.vertices) {
            simplifier.vertices[vertex].quadric = simplifier.vertices[vertex].quadric + plane;
            simplifier.vertices[vertex].pinned |= !takesAll && face.mark == 0;
        }
    }
    AddBorders(simplifier);
}

void SimplifyMesh(MeshSimplifier& simplifier, int targetCount, float aggressiveness) {
    assert(targetCount >= 0 && aggressiveness > 0);
    constexpr int mostPasses = 100;
    std::vector<SimplifierTriangle>& triangles = simplifier.triangles;
    ParallelFor(static_cast<int>(triangles.size()), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            MeasureTriangle(simplifier, triangles[i]);
        }
    });
    References references;
    BuildReferences(references, simplifier);
    Pass pass(simplifier, references);
    auto count = static_cast<int>(triangles.size());
    for (int i = 0; i < mostPasses && count > targetCount; i++) {
        const std::vector<uint64_t> candidates = FindCandidates(
            simplifier, (count - targetCount + 1) / 2, aggressiveness / 5, pass.limit);
        const int before = count;
        for (size_t j = 0; j < candidates.size() && count > targetCount; j++) {
            const int number = static_cast<int>(candidates[j] & 0xFFFFFFFF);
            if (!triangles[number].deleted && !triangles[number].dirty) {
                count -= pass.TryEdgesOf(number);
            }
        }
        if (count == before && pass.limit >= std::numeric_limits<float>::max() / 2) {
            break;
        }
        // Where nothing gives way at this error, a larger one may do.
        pass.limit = count > before - before / 100 ? pass.limit * aggressiveness : pass.limit;
        std::erase_if(triangles,
                      [](const SimplifierTriangle& triangle) { return triangle.deleted; });
        for (SimplifierTriangle& triangle : triangles) {
            triangle.dirty = false;
        }
        BuildReferences(references, simplifier);
    }
}

std::unique_ptr<Object3D> BuildObjectFromSimplifier(const MeshSimplifier& simplifier) {
    const Object3D& source = *simplifier.object;
    auto result = std::make_unique<Object3D>();
    CopyObjectHeader(*result, source);
    std::vector<int> numbers(simplifier.vertices.size(), -1);
    result->faces.reserve(simplifier.triangles.size());
    for (const SimplifierTriangle& triangle : simplifier.triangles) {
        assert(!triangle.deleted);
        ObjectFace& face = result->faces.emplace_back(source.faces[triangle.source]);
        for (int corner = 0; corner < 3; corner++) {
            const SimplifierVertex& vertex = simplifier.vertices[triangle.vertices[corner]];
            int& number = numbers[triangle.vertices[corner]];
            if (number < 0) {
                number = VertexCount(*result);
                ObjectVertex& copy = result->vertices.emplace_back(source.vertices[vertex.source]);
                copy.keyFlag = copy.tag = 0;
                if (vertex.moved) {
                    SetPosition(copy, Narrow(vertex.position * simplifier.scale +
                                             Real3(simplifier.centre)));
                }
            }
            Corner(face, corner) = number;
        }
        face.map = triangle.maps;
        face.neighbour = {-1, -1, -1};
        face.tag = 0;
    }
    SplitVerticesByFaceMaps(*result);
    ComputeVertexNormals(*result);
    return result;
}
