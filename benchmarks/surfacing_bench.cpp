// A surface over a million scattered points by ball pivoting. The counter "MB" is the most memory
// that the program had.

#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <cmath>
#include <vector>

#include "engine/modeller/surfacing/ball_pivoting.h"
#include "platform/basics/random.h"

namespace {

constexpr int pointCount = 1'000'000;

std::vector<SurfacePoint> SpherePoints() {
    RandomGenerator random;
    const auto draw = [&] {
        return static_cast<float>(NextRandom(random)) / static_cast<float>(randomMaximum);
    };
    std::vector<SurfacePoint> points;
    for (int i = 0; i < pointCount; i++) {
        const float height = 2 * draw() - 1, angle = 6.2831853f * draw();
        const float side = std::sqrt(1 - height * height);
        const Vec3 place = {side * std::cos(angle), height, side * std::sin(angle)};
        points.push_back({.position = place, .normal = place});
    }
    return points;
}

void PivotBallOverMillionPoints(benchmark::State& state) {
    const std::vector<SurfacePoint> points = SpherePoints();
    constexpr float spacing = 0.00354f; // root of the sphere's area for each point
    size_t triangles = 0;
    for (auto _ : state) {
        triangles = BallPivotSurface(points, 2 * spacing, {}).size();
    }
    rusage usage = {};
    getrusage(RUSAGE_SELF, &usage);
    state.counters["MB"] = static_cast<double>(usage.ru_maxrss) / 1024;
    state.counters["triangles"] = static_cast<double>(triangles);
}
BENCHMARK(PivotBallOverMillionPoints)
    ->Name("PivotBallOverMillionPoints/Brackfen")
    ->Unit(benchmark::kMillisecond);

} // namespace
