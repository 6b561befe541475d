// Surfaces of sampled fields, and shadows cut into a floor.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/geometry/iso_surface.h"
#include "engine/geometry/shadow_splitting.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/shapes/primitives.h"

#ifdef HAVE_OPENVDB
#include <openvdb/openvdb.h>
#include <openvdb/tools/Dense.h>
#include <openvdb/tools/VolumeToMesh.h>
#endif

namespace {

constexpr float level = 100.5f;

// Balls that melt into each other, in a cube of n * n * n samples.
std::vector<uint8_t> MakeBalls(int n) {
    std::vector<Vec3> centres;
    for (int i = 0; i < 20; i++) {
        const auto angle = static_cast<float>(i);
        centres.push_back(Vec3{0.5f + 0.3f * std::cos(2.4f * angle),
                               0.5f + 0.3f * std::sin(2.4f * angle), 0.2f + 0.03f * angle} *
                          static_cast<float>(n));
    }
    std::vector<uint8_t> field(static_cast<size_t>(n) * n * n);
    const float strength = 0.5f * static_cast<float>(n * n);
    for (size_t i = 0; i < field.size(); i++) {
        const Vec3 at = {static_cast<float>(i % n), static_cast<float>(i / n % n),
                         static_cast<float>(i / n / n)};
        float sum = 0;
        for (const Vec3& centre : centres) {
            sum += strength / (1 + Vec3LengthSquared(at - centre));
        }
        field[i] = static_cast<uint8_t>(std::min(sum, 255.0f));
    }
    return field;
}

void Polygonise_Brackfen(benchmark::State& state) {
    const int n = static_cast<int>(state.range(0));
    const std::vector<uint8_t> field = MakeBalls(n);
    int faces = 0;
    for (auto _ : state) {
        faces = FaceCount(*PolygonizeIsoSurface({.field = field, .n = n, .level = level}));
    }
    state.SetLabel(std::to_string(faces) + " triangles");
}

#ifdef HAVE_OPENVDB

void Polygonise_OpenVdb(benchmark::State& state) {
    const int n = static_cast<int>(state.range(0));
    const std::vector<uint8_t> field = MakeBalls(n);
    openvdb::initialize();
    // It takes what is low for the inside.
    const openvdb::CoordBBox box({0, 0, 0}, {n - 1, n - 1, n - 1});
    openvdb::tools::Dense<float, openvdb::tools::LayoutXYZ> dense(box);
    std::transform(field.begin(), field.end(), dense.data(),
                   [](uint8_t sample) { return level - static_cast<float>(sample); });
    const openvdb::FloatGrid::Ptr grid = openvdb::FloatGrid::create(level);
    openvdb::tools::copyFromDense(dense, *grid, 0);
    size_t faces = 0;
    for (auto _ : state) {
        std::vector<openvdb::Vec3s> points;
        std::vector<openvdb::Vec4I> quads;
        openvdb::tools::volumeToMesh(*grid, points, quads);
        faces = quads.size();
    }
    state.SetLabel(std::to_string(faces) + " quads");
}

#endif

// Squares in rows over a floor, each with a volume of its own.
void SplitShadows_Brackfen(benchmark::State& state) {
    const int side = static_cast<int>(state.range(0));
    Object3D floor;
    CreateBoxMesh(floor, 100, 1, 100);
    BspSolid solid;
    const float spacing = 100.0f / static_cast<float>(side);
    const Vec3 down = {0, 1, 0};
    for (int i = 0; i < side * side; i++) {
        const Vec3 corner = {(static_cast<float>(i % side) + 0.2f) * spacing - 50, -10,
                             (static_cast<float>(i / side) + 0.2f) * spacing - 50};
        const float size = 0.5f * spacing;
        const std::array<Vec3, 4> corners = {corner, corner + Vec3{size, 0, 0.1f * size},
                                             corner + Vec3{size, 0, size},
                                             corner + Vec3{0.1f * size, 0, size}};
        std::vector<ElementGroup> groups;
        for (int k = 0; k < 4; k++) {
            const Vec3 from = corners[k], to = corners[(k + 1) % 4];
            groups.push_back({{{from, from + down, to + down}, {from, to + down, to}},
                              Cross(to - from, down),
                              from});
        }
        groups.push_back(
            {{{corners[0], corners[1], corners[2]}, {corners[0], corners[2], corners[3]}},
             down,
             corner});
        BuildBspVolume(solid, groups);
    }
    int faces = 0;
    for (auto _ : state) {
        faces = FaceCount(*ApplyDirectionalLightShadows(solid, floor, 1, down));
    }
    state.SetLabel(std::to_string(faces) + " faces");
}

BENCHMARK(Polygonise_Brackfen)
    ->Name("Polygonise/Brackfen")
    ->Arg(100)
    ->Arg(300)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
#ifdef HAVE_OPENVDB
BENCHMARK(Polygonise_OpenVdb)
    ->Name("Polygonise/OpenVDB")
    ->Arg(100)
    ->Arg(300)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
#endif
BENCHMARK(SplitShadows_Brackfen)
    ->Name("SplitShadows/Brackfen")
    ->Arg(5)
    ->Arg(20)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

} // namespace
