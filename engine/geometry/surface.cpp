#include "engine/geometry/surface.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <numeric>

#include "engine/geometry/node_loops.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/shared_places.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/weld.h"

namespace {

bool IsWithinReach(const Vec3& v) {
    constexpr float farthest = 1e18f; // products of three stay finite
    return std::fabs(v.x) < farthest && std::fabs(v.y) < farthest && std::fabs(v.z) < farthest;
}

// Adds up what the measure gives for each face. The order of the sum doesn't depend on the threads.
template <typename Sum, typename Measure>
Sum SumOverFaces(const Surface& surface, Measure measure) {
    const int faceCount = static_cast<int>(surface.faces.size());
    std::vector<Sum> sums(faceCount / parallelGrain + 1);
    ParallelFor(faceCount, parallelGrain, [&](int begin, int end) {
        Sum sum = 0;
        for (int i = begin; i < end; i++) {
            sum += measure(surface.faces[i]);
        }
        sums[begin / parallelGrain] = sum;
    });
    return std::accumulate(sums.begin(), sums.end(), Sum{0});
}

// Scatters neighbouring numbers.
uint64_t Mix(uint64_t value) {
    value = (value ^ value >> 30) * 0xBF58476D1CE4E5B9;
    value = (value ^ value >> 27) * 0x94D049BB133111EB;
    return value ^ value >> 31;
}

void SetFaces(Surface& surface, const Object3D& object) {
    surface.faces.resize(object.faces.size());
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectFace& face = object.faces[i];
            const int a = surface.places[face.n0], b = surface.places[face.n2],
                      c = surface.places[face.n1];
            const bool hasThreePlaces = a != b && b != c && c != a;
            surface.faces[i] = hasThreePlaces ? FaceVertices{a, b, c} : FaceVertices{};
        }
    });
}

bool FindIsClosed(const Surface& surface) {
    // Every edge adds a random number one way and takes it off the other way. The chance that the
    // sum is 0 by accident is one in 2 to the 64th.
    const auto edge = [](int a, int b) {
        const uint64_t low = std::min(a, b), high = std::max(a, b);
        const uint64_t number = Mix(low << 32 | high);
        return a < b ? number : 0 - number;
    };
    return SumOverFaces<uint64_t>(surface, [&](const FaceVertices& face) {
               const auto [a, b, c] = face;
               return IsCollapsed(face) ? 0 : edge(a, b) + edge(b, c) + edge(c, a);
           }) == 0;
}

// Whether two of the corners, or one and the opposite edge, lie within the width of each other or a
// hundredth of the longest edge.
bool IsSliver(const std::array<Real3, 3>& corners, double width) {
    const double longest =
        std::max({Length(corners[1] - corners[0]), Length(corners[2] - corners[1]),
                  Length(corners[0] - corners[2])});
    const double area = Length(Cross(corners[1] - corners[0], corners[2] - corners[0]));
    return area <= std::max(width, COARSE_EPSILON * longest) * longest;
}

// How wide a gap in a surface may be that still counts as closed.
struct GapLimits {
    double crack = 0;
    double hole = 0; // from end to end
};

// Finds triangles for a loop. False: it runs round too large a hole.
bool FillGap(NodeLoop loop, const Surface& surface, const GapLimits& limits,
             std::vector<FaceVertices>& filling) {
    // Walks round and cuts off each corner that gives a sliver, as long as there are any.
    size_t sinceLastCut = 0;
    for (size_t i = 0; loop.size() > 2 && sinceLastCut <= loop.size(); i++, sinceLastCut++) {
        const size_t count = loop.size(), corner = (i + 1) % count;
        const FaceVertices triangle = {loop[i % count], loop[corner], loop[(i + 2) % count]};
        if (IsSliver({Real3(surface.positions[triangle[0]]), Real3(surface.positions[triangle[1]]),
                      Real3(surface.positions[triangle[2]])},
                     limits.crack)) {
            filling.push_back(triangle);
            loop.erase(loop.begin() + static_cast<std::ptrdiff_t>(corner));
            sinceLastCut = 0;
        }
    }
    for (size_t i = 2; i < loop.size(); i++) {
        const Vec3& first = surface.positions[loop[0]];
        if (Vec3Length(surface.positions[loop[i]] - first) > limits.hole ||
            Vec3Length(surface.positions[loop[i - 1]] - first) > limits.hole) {
            return false;
        }
        filling.push_back({loop[0], loop[i - 1], loop[i]});
    }
    return true;
}

// Fills gaps where that closes the surface.
bool CloseGaps(Surface& surface) {
    const auto [low, high] = FindPositionBox(surface.positions);
    const double size = Vec3Length(high - low);
    // Welds leave cracks as wide as they move vertices.
    const GapLimits limits = {std::min<double>(std::sqrt(TINY_EPSILON), 0.01 * size), 0.02 * size};
    std::vector<NodeEdge> edges;
    for (const auto& [a, b, c] : surface.faces) {
        edges.insert(edges.end(), {{b, a}, {c, b}, {a, c}});
    }
    CancelOpposites(edges);
    std::vector<FaceVertices> filling;
    for (const NodeLoop& loop : FollowLoops(std::move(edges))) {
        if (!FillGap(loop, surface, limits, filling)) {
            return false;
        }
    }
    surface.faces.insert(surface.faces.end(), filling.begin(), filling.end());
    return true;
}

} // namespace

Real3 NormalOf(const Surface& surface, const FaceVertices& face) {
    const Real3 a(surface.positions[face[0]]);
    return Unit(
        Cross(Real3(surface.positions[face[1]]) - a, Real3(surface.positions[face[2]]) - a));
}

double FarthestCoordinate(const Surface& surface) {
    if (surface.positions.empty()) {
        return 0;
    }
    const auto [min, max] = FindPositionBox(surface.positions);
    return std::max({std::fabs(min.x), std::fabs(min.y), std::fabs(min.z), std::fabs(max.x),
                     std::fabs(max.y), std::fabs(max.z)});
}

double RoundingTolerance(const Surface& surface) {
    // Each coordinate may be off by some of its last bits after a few steps of arithmetic.
    constexpr double lastBits = 5e-7;
    return lastBits * FarthestCoordinate(surface);
}

Surface MakeSurface(const Object3D& object) {
    assert(IsSoundMesh(object));
    Surface surface;
    const Mat4 placement = StandingPlacement(object);
    surface.positions.resize(object.vertices.size());
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            Vec3& position = surface.positions[i];
            TransformPointByMatrix(position, Position(object.vertices[i]), placement);
            if (!IsWithinReach(position)) {
                position = {};
            }
        }
    });
    // Most large meshes are closed as they are.
    surface.places.resize(object.vertices.size());
    std::iota(surface.places.begin(), surface.places.end(), 0);
    SetFaces(surface, object);
    surface.isClosed = !object.faces.empty() && FindIsClosed(surface);
    if (surface.isClosed || object.faces.empty()) {
        return surface;
    }
    surface.places =
        FindSharedPlaces(surface.positions, std::vector<int>(object.vertices.size())).placeOf;
    SetFaces(surface, object);
    surface.isClosed = FindIsClosed(surface);
    if (surface.isClosed) {
        return surface;
    }

    WeldRules rules;
    const auto distance =
        static_cast<float>(std::max<double>(TINY_EPSILON, RoundingTolerance(surface)));
    rules.distanceSquared = distance * distance;
    const std::vector<int> targets = FindWeldTargets(object, rules);
    PackedArray<int> exactPlaces = std::move(surface.places);
    surface.places.assign(targets.begin(), targets.end());
    SetFaces(surface, object);
    surface.isClosed = FindIsClosed(surface) || CloseGaps(surface);
    if (!surface.isClosed) {
        surface.places = std::move(exactPlaces);
        SetFaces(surface, object);
    }
    assert(surface.isClosed == FindIsClosed(surface));
    return surface;
}

double EnclosedVolume(const Surface& surface) {
    if (surface.positions.empty()) {
        return 0;
    }
    // From a point of the surface: far from the origin the sum would lose its meaning.
    const Vec3 origin = surface.positions[0];
    return SumOverFaces<double>(surface,
                                [&](const FaceVertices& face) {
                                    const Vec3 a = surface.positions[face[0]] - origin;
                                    const Vec3 b = surface.positions[face[1]] - origin;
                                    const Vec3 c = surface.positions[face[2]] - origin;
                                    return static_cast<double>(Vec3Dot(a, Cross(b, c)));
                                }) /
           6;
}
