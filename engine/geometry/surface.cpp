#include "engine/geometry/surface.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numeric>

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
               return IsFlatFace(face) ? 0 : edge(a, b) + edge(b, c) + edge(c, a);
           }) == 0;
}

} // namespace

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
    Surface surface;
    const Mat4 placement = ObjectPlacement(object);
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
    surface.isClosed = FindIsClosed(surface);
    if (!surface.isClosed) {
        surface.places = std::move(exactPlaces);
        SetFaces(surface, object);
    }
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
