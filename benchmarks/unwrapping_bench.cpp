// Unwrapping a mesh and packing its charts into one texture, as the menu "Mapper" does.
//
// The peer, xatlas, runs as WebAssembly: see unwrapping_xatlas.mjs.

#include <benchmark/benchmark.h>

#include <cmath>

#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/mapping/unwrapping.h"

namespace {

// A ball with about 100,000 faces; steps: of blocks at two heights.
Object3D MakeBall(bool steps) {
    constexpr int rings = 224, segments = 224;
    constexpr float pi = 3.1415927f;
    Object3D ball;
    AllocateVerticesAndFaces(ball, (rings + 1) * segments, 2 * rings * segments);
    for (int i = 0; i <= rings; i++) {
        for (int j = 0; j < segments; j++) {
            const float a = pi * (static_cast<float>(i) + 0.5f) / (rings + 1);
            const float b = 2 * pi * static_cast<float>(j) / segments;
            const float r = steps ? 1 + 0.03f * static_cast<float>((i / 8 + j / 8) % 2)
                                  : 1 + 0.1f * std::sin(5 * a) * std::cos(3 * b);
            SetPosition(
                ball.vertices[i * segments + j],
                {r * std::sin(a) * std::cos(b), -r * std::cos(a), r * std::sin(a) * std::sin(b)});
        }
    }
    for (int i = 0; i < rings; i++) {
        for (int j = 0; j < segments; j++) {
            const int next = (j + 1) % segments, a = i * segments, b = a + segments;
            const int face = 2 * (i * segments + j);
            SetFaceIndices(ball.faces[face], a + j, b + j, b + next);
            SetFaceIndices(ball.faces[face + 1], a + j, b + next, a + next);
        }
    }
    ComputeVertexNormals(ball);
    return ball;
}

void Unwrap(benchmark::State& state) {
    const Object3D ball = MakeBall(state.range(0) != 0);
    const float threshold = static_cast<float>(state.range(1)) / 100;
    RandomGenerator colours;
    for (auto _ : state) {
        state.PauseTiming();
        const auto copy = DuplicateObject3D(ball);
        state.ResumeTiming();
        const ImageBuffer atlas = MappingUnwarp(*copy, {.threshold = threshold}, 0, colours);
        state.counters["width"] = atlas.width;
        state.counters["height"] = atlas.height;
        state.counters["vertices"] = VertexCount(*copy);
    }
    state.SetItemsProcessed(state.iterations() * FaceCount(ball));
}

} // namespace

BENCHMARK(Unwrap)
    ->Name("Unwrap/Brackfen")
    ->ArgNames({"steps", "threshold"})
    ->Args({0, 90})
    ->Args({1, 90})
    ->Args({1, 99})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
