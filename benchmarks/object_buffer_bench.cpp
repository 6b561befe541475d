// Vertex buffers filled from a mesh of a million faces, with their draw ranges, beside a plain loop
// that writes the same vertices and sorts the faces by texture.

#include <benchmark/benchmark.h>

#include "engine/mesh/object3d.h"
#include "engine/render/object_buffers.h"
#include "engine/render/render_device.h"
#include "engine/render/shadow_volumes.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr int textureCount = 32;

// Textures in runs of this many faces, as materials come in most files.
Object3D MakeTerrain(int run) {
    Object3D terrain;
    CreateGridMesh(terrain, 1000, 1000, 707);
    for (int i = 0; i < FaceCount(terrain); i++) {
        terrain.faces[i].nt = static_cast<int16_t>(i / run * 7 % textureCount);
    }
    return terrain;
}

void FillsBuffer(benchmark::State& state, int flags) {
    const Object3D terrain = MakeTerrain(static_cast<int>(state.range(0)));
    RenderDevice device;
    for (auto _ : state) {
        benchmark::DoNotOptimize(CreateVertexBufferFromObject(device, terrain, flags));
    }
    state.SetItemsProcessed(state.iterations() * FaceCount(terrain));
}

struct PlainVertex {
    Vec3 position, normal;
    Vec2 map;
};

void PlainLoopFills(benchmark::State& state) {
    const Object3D terrain = MakeTerrain(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        std::vector<PlainVertex> vertices(terrain.vertices.size());
        for (size_t i = 0; i < vertices.size(); i++) {
            const ObjectVertex& vertex = terrain.vertices[i];
            vertices[i] = {Position(vertex), vertex.normal, {vertex.u, vertex.v}};
        }
        int starts[textureCount + 1] = {};
        for (const ObjectFace& face : terrain.faces) {
            starts[face.nt + 1] += 3;
        }
        for (int i = 0; i < textureCount; i++) {
            starts[i + 1] += starts[i];
        }
        std::vector<uint32_t> indices(3 * terrain.faces.size());
        for (const ObjectFace& face : terrain.faces) {
            for (int corner = 0; corner < 3; corner++) {
                indices[starts[face.nt]++] = static_cast<uint32_t>(Corner(face, corner));
            }
        }
        benchmark::DoNotOptimize(vertices.data());
        benchmark::DoNotOptimize(indices.data());
    }
    state.SetItemsProcessed(state.iterations() * FaceCount(terrain));
}

void FillsShadowVolume(benchmark::State& state) {
    const Object3D terrain = MakeTerrain(1000);
    for (auto _ : state) {
        VertexBuffer buffer;
        benchmark::DoNotOptimize(FillShadowVolumeBuffer(buffer, terrain, shadowVolumeFlags));
    }
    state.SetItemsProcessed(state.iterations() * FaceCount(terrain));
}

constexpr int lit = bufferPosition | bufferMap | bufferNormal | bufferVertexMaps;

BENCHMARK_CAPTURE(FillsBuffer, Shared, lit | bufferSharedVertices)
    ->Name("FillMillionFaces/Brackfen")
    ->Arg(1000)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(PlainLoopFills)
    ->Name("FillMillionFaces/PlainLoop")
    ->Arg(1000)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(FillsBuffer, Layers, lit)
    ->Name("FillMillionFacesInLayers/Brackfen")
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(FillsBuffer, Lit, 0x687)
    ->Name("FillMillionLitFaces/Brackfen")
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(FillsShadowVolume)
    ->Name("ShadowVolumeOfMillionFaces/Brackfen")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

} // namespace
