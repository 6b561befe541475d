// Surfaces of formulas and of metaballs, from the function to the mesh. The peer samples the same
// function into its grid on all cores and makes quads of it; the formula it gets is compiled C++.

#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "engine/runtime/formulas/equation_surface.h"
#include "engine/runtime/volumes/metaball_field.h"
#include "platform/jobs/jobs.h"

#ifdef HAVE_OPENVDB
#include <openvdb/openvdb.h>
#include <openvdb/tools/Dense.h>
#include <openvdb/tools/VolumeToMesh.h>
#endif

namespace {

float waves(float x, float y, float z) {
    return x * x + y * y + z * z - 100 + 20 * std::sin(x) * std::sin(y) * std::sin(z);
}

// At the finest divisions.
void Equation_Brackfen(benchmark::State& state) {
    const EquationSurface surface = {
        .equation = "x*x+y*y+z*z-100+20*sin(x)*sin(y)*sin(z)", .divisions = 0, .threshold = 0};
    int faces = 0;
    for (auto _ : state) {
        faces = FaceCount(*BuildEquationSurface(surface, {}));
    }
    state.SetLabel(std::to_string(faces) + " triangles");
}
BENCHMARK(Equation_Brackfen)
    ->Name("Equation/Brackfen")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

MetaballField MakeField(int balls) {
    MetaballField field = {.potential = 1, .cellSize = 0.25f, .envmap = false};
    for (int i = 0; i < balls; i++) {
        const auto angle = static_cast<float>(i);
        MetaballAdd(field, {8 * std::cos(angle), 8 * std::sin(1.7f * angle), 0.15f * angle}, 2);
    }
    return field;
}

void Metaballs_Brackfen(benchmark::State& state) {
    MetaballField field = MakeField(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        CalculateMetaballs(field);
    }
    state.SetLabel(std::to_string(FaceCount(field.object)) + " triangles");
}
BENCHMARK(Metaballs_Brackfen)
    ->Name("Metaballs/Brackfen")
    ->Arg(64)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

#ifdef HAVE_OPENVDB

// It takes what is low for the inside.
template <class Function>
void Polygonise(benchmark::State& state, const Vec3& min, const Vec3& max, float cell,
                Function valueAt) {
    openvdb::initialize();
    const auto cells = [&](float from, float to) { return static_cast<int>((to - from) / cell); };
    const openvdb::Coord last(cells(min.x, max.x), cells(min.y, max.y), cells(min.z, max.z));
    size_t faces = 0;
    for (auto _ : state) {
        openvdb::tools::Dense<float, openvdb::tools::LayoutXYZ> dense(
            openvdb::CoordBBox({0, 0, 0}, last));
        ParallelFor(last.z() + 1, 1, [&](int begin, int end) {
            for (int z = begin; z < end; z++) {
                for (int y = 0; y <= last.y(); y++) {
                    for (int x = 0; x <= last.x(); x++) {
                        const Vec3 at = {static_cast<float>(x), static_cast<float>(y),
                                         static_cast<float>(z)};
                        dense.setValue(openvdb::Coord(x, y, z), valueAt(min + at * cell));
                    }
                }
            }
        });
        const openvdb::FloatGrid::Ptr grid = openvdb::FloatGrid::create(1000);
        openvdb::tools::copyFromDense(dense, *grid, 0);
        std::vector<openvdb::Vec3s> points;
        std::vector<openvdb::Vec4I> quads;
        openvdb::tools::volumeToMesh(*grid, points, quads);
        faces = quads.size();
    }
    state.SetLabel(std::to_string(faces) + " quads");
}

void Equation_OpenVdb(benchmark::State& state) {
    Polygonise(state, {-16, -16, -16}, {16, 16, 16}, CellSizeOfDivisions(0),
               [](const Vec3& p) { return waves(p.x, p.y, p.z); });
}
BENCHMARK(Equation_OpenVdb)->Name("Equation/OpenVDB")->Unit(benchmark::kMillisecond)->UseRealTime();

void Metaballs_OpenVdb(benchmark::State& state) {
    const MetaballField field = MakeField(static_cast<int>(state.range(0)));
    const MetaballBounds bounds = ComputeMetaballBounds(field);
    Polygonise(state, bounds.min, bounds.max, field.cellSize,
               [&](const Vec3& p) { return field.potential - EvaluateMetaballField(field, p); });
}
BENCHMARK(Metaballs_OpenVdb)
    ->Name("Metaballs/OpenVDB")
    ->Arg(64)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

#endif

} // namespace
