// What quads in pixels cost until they are handed to the GPU device, beside a loop that does the
// least: it writes the vertices into one array and draws it whenever it is full. The GPU's work is
// not counted.

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "engine/render/effect_set.h"
#include "engine/render/render_device.h"
#include "platform/files/program_folders.h"

namespace {

constexpr int quadCount = 100000;

struct Scene {
    RenderDevice device;

    Scene() {
        device.options.programFolder = FindProgramFolders().program;
        device.options.gpu.softwareDriver = true;
        if (!CreateOrResizeDevice(device, 64, 64)) {
            std::fprintf(stderr, "There is nothing to draw with. %s\n", device.error.c_str());
            std::exit(1);
        }
        CreateTextureSquare(device, 0, 1, std::array<uint8_t, 4>{255, 255, 255, 255}, 1, 0);
        SetCurrentTexture(device, 0);
        Begin();
    }

    // Quads are thin, so that the software driver has little to do.
    void Begin() {
        BeginFrame(device);
        ClearTarget(device, 0, 0, 0, 1);
        DrawQuad2D(device, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1); // uploads, finds the pipeline
        Flush2DBatch(device);
    }

    void NextFrame(benchmark::State& state) {
        state.PauseTiming();
        PresentFrame(device);
        Begin();
        state.ResumeTiming();
    }
};

void BatchedQuads(benchmark::State& state) {
    Scene scene;
    for (auto _ : state) {
        for (int i = 0; i < quadCount; i++) {
            DrawQuad2DAlpha(scene.device, static_cast<float>(i & 63), 8, 0, 16, 0, 0, 1, 1, 1, 1, 1,
                            0.5f);
        }
        Flush2DBatch(scene.device);
        scene.NextFrame(state);
    }
    state.SetItemsProcessed(state.iterations() * quadCount);
}

void PlainLoopQuads(benchmark::State& state) {
    Scene scene;
    GpuDevice& gpu = *scene.device.gpu;
    const EffectObject& effect = *EnsureBuiltinEffect(scene.device, DeviceEffect::Quads).effect;
    struct Vertex {
        float x, y, z;
        uint32_t color;
        float u, v;
    };
    std::vector<Vertex> vertices(4 * batchQuadCount);
    GpuDraw draw;
    draw.target = scene.device.screen.get();
    draw.pipeline = effect.passes[0].last.pipeline;
    draw.indices = scene.device.batch2D.quadBatch->uploadedIndices.slice;
    for (auto _ : state) {
        draw.vertex = effect.vertex.input;
        draw.pixel = effect.pixel.input;
        size_t used = 0;
        const auto flush = [&] {
            draw.vertices[0] = gpu.PushData(std::as_bytes(std::span(vertices).first(used)));
            draw.count = static_cast<uint32_t>(used / 4 * 6);
            gpu.Draw(draw);
            used = 0;
        };
        for (int i = 0; i < quadCount; i++) {
            const float x = static_cast<float>(i & 63) - 32, y = -24, w = 0, h = 16;
            vertices[used++] = {x, y, 0.5f, 0x7FFFFFFF, 0, 0};
            vertices[used++] = {x + w, y, 0.5f, 0x7FFFFFFF, 1, 0};
            vertices[used++] = {x + w, y + h, 0.5f, 0x7FFFFFFF, 1, 1};
            vertices[used++] = {x, y + h, 0.5f, 0x7FFFFFFF, 0, 1};
            if (used == vertices.size()) {
                flush();
            }
        }
        flush();
        scene.NextFrame(state);
    }
    state.SetItemsProcessed(state.iterations() * quadCount);
}

// Text between pictures: the texture changes with every quad.
void SingleQuads(benchmark::State& state) {
    Scene scene;
    CreateTextureSquare(scene.device, 1, 1, std::array<uint8_t, 4>{255, 255, 255, 255}, 1, 0);
    for (auto _ : state) {
        for (int i = 0; i < quadCount / 10; i++) {
            SetCurrentTexture(scene.device, i & 1);
            DrawQuad2D(scene.device, 8, 8, 0, 16, 0, 0, 1, 1, 1, 1, 1);
        }
        Flush2DBatch(scene.device);
        scene.NextFrame(state);
    }
    state.SetItemsProcessed(state.iterations() * (quadCount / 10));
}

void FrameParameters(benchmark::State& state) {
    Scene scene;
    EffectSet set;
    CreateEffectSet(scene.device, set, {.shadingMethod = 3});
    for (auto _ : state) {
        SetEffectSetFrameParameters(set, {.shadingMethod = 3});
    }
}

BENCHMARK(BatchedQuads)
    ->Name("Quads/Brackfen/100000")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(PlainLoopQuads)
    ->Name("Quads/PlainLoop/100000")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(SingleQuads)
    ->Name("SingleQuads/Brackfen/10000")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(FrameParameters)
    ->Name("FrameParameters/Brackfen")
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();

} // namespace
