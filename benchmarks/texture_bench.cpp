// Painting on a texture, beside the least that any program must do: to give the GPU the same
// rectangle of each smaller version, without working it out. Also what a new texture costs. The
// GPU's work is not counted.

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>

#include "engine/render/render_device.h"
#include "platform/files/program_folders.h"

namespace {

constexpr int textureSize = 2048;
constexpr int brushSize = 32;
constexpr int brushPlace = 1000;

struct Canvas {
    RenderDevice device;
    std::vector<uint8_t> picture = std::vector<uint8_t>(size_t{4} * textureSize * textureSize, 100);
    std::vector<uint8_t> brush = std::vector<uint8_t>(size_t{4} * brushSize * brushSize, 200);

    Canvas() {
        device.options.programFolder = FindProgramFolders().program;
        device.options.gpu.softwareDriver = true;
        if (!CreateOrResizeDevice(device, 16, 16)) {
            std::fprintf(stderr, "%s\n", device.error.c_str());
            std::exit(1);
        }
        CreateTextureSquare(device, 0, textureSize, picture, textureSize, textureMipmaps);
    }
};

void EndFrame(benchmark::State& state, RenderDevice& device) {
    state.PauseTiming();
    PresentFrame(device);
    state.ResumeTiming();
}

void PaintedRectangle(benchmark::State& state) {
    Canvas canvas;
    for (auto _ : state) {
        UpdateTextureRectFromData(canvas.device, 0, brushPlace, brushPlace, brushSize, brushSize,
                                  canvas.brush);
        EndFrame(state, canvas.device);
    }
}

void PlainUploads(benchmark::State& state) {
    Canvas canvas;
    GpuTexture& texture = *GetTextureSlot(*canvas.device.textures, 0)->texture;
    for (auto _ : state) {
        for (int level = 0; level < texture.levels; level++) {
            const int place = brushPlace >> level;
            const int size = std::max(brushSize >> level, 1);
            benchmark::DoNotOptimize(
                canvas.device.gpu->UpdateTexture(texture, level, {place, place, size, size},
                                                 std::span(canvas.brush).first(4 * size * size)));
        }
        EndFrame(state, canvas.device);
    }
}

void NewTexture(benchmark::State& state) {
    Canvas canvas;
    for (auto _ : state) {
        CreateTextureSquare(canvas.device, 0, textureSize, canvas.picture, textureSize,
                            textureMipmaps);
        EndFrame(state, canvas.device);
    }
}

BENCHMARK(PaintedRectangle)
    ->Name("Paint32x32/Brackfen/2048")
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();
BENCHMARK(PlainUploads)
    ->Name("Paint32x32/PlainUploads/2048")
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();
BENCHMARK(NewTexture)
    ->Name("NewTexture/Brackfen/2048")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

} // namespace
