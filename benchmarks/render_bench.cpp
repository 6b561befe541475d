// What the render device itself costs for a draw, beside a loop over the GPU device that does the
// least: one push of constants and one draw for each object. The GPU's work is not counted.

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>

#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/render_device.h"
#include "platform/files/program_folders.h"

namespace {

constexpr int objectCount = 10000;

constexpr std::string_view effectSource =
    "[VERTEXFORMAT] XYZ DIFFUSE TEX0 [DEFINES] TEXTURE Tex; MATRIX WORLD; MATRIX VIEWPROJ; "
    "[TECHNIQUE] Model3 [PASS0] [POSITION] p = iPos *4 WORLD; oPos = p *4 VIEWPROJ; "
    "[MAPPING0] oTexture0.xy = iTexture0.xy; [SHADER] Out = sample(0,Tex0); "
    "[RENDER_STATE] Texture[0] Tex [END]";

// A device with an effect and a buffer whose triangle has no area.
struct Scene {
    RenderDevice device;
    std::shared_ptr<VertexBuffer> effect = std::make_shared<VertexBuffer>();
    std::shared_ptr<VertexBuffer> buffer = std::make_shared<VertexBuffer>();

    Scene() {
        device.options.programFolder = FindProgramFolders().program;
        device.options.gpu.softwareDriver = true;
        VertexBufferSetDevice(*buffer, device);
        VertexBufferSetDevice(*effect, device);
        buffer->flags = 0x87;
        if (!CreateOrResizeDevice(device, 16, 16) || VertexBufferSetEffect(*effect, effectSource) ||
            !VertexBufferAllocate(*buffer, 3, 3)) {
            std::fprintf(stderr, "There is nothing to draw with. %s\n", device.error.c_str());
            std::exit(1);
        }
        BeginFrame(device);
        ClearTarget(device, 0, 0, 0, 1);
        SetCurrentEffectBuffer(device, effect.get());
        SetCurrentVertexBuffer(device, buffer.get());
        DrawVertexBuffer(device); // uploads, finds the pipeline
    }
};

void EndFrame(benchmark::State& state, RenderDevice& device) {
    state.PauseTiming();
    PresentFrame(device);
    BeginFrame(device);
    state.ResumeTiming();
}

void RenderDeviceDraws(benchmark::State& state) {
    Scene scene;
    Mat4 world;
    for (auto _ : state) {
        for (int i = 0; i < objectCount; i++) {
            world[12] = static_cast<float>(i);
            SetWorldMatrix(scene.device, world);
            SetEffectWorld(scene.effect.get(), "WORLD");
            SetEffectViewProj(scene.effect.get(), "VIEWPROJ");
            SetCurrentVertexBuffer(scene.device, scene.buffer.get());
            DrawVertexBuffer(scene.device);
        }
        EndFrame(state, scene.device);
    }
    state.SetItemsProcessed(state.iterations() * objectCount);
}

void PlainLoopDraws(benchmark::State& state) {
    Scene scene;
    GpuDevice& gpu = *scene.device.gpu;
    const EffectPassProgram& program = scene.effect->effect->passes[0];
    GpuDraw draw;
    draw.target = scene.device.screen.get();
    draw.pipeline = program.last.pipeline;
    draw.vertices[0] = scene.buffer->uploadedVertices.slice;
    draw.indices = scene.buffer->uploadedIndices.slice;
    draw.count = 3;
    std::array<Mat4, 2> constants;
    for (auto _ : state) {
        for (int i = 0; i < objectCount; i++) {
            constants[0][12] = static_cast<float>(i);
            draw.vertex.constants = gpu.PushData(std::as_bytes(std::span(constants)));
            gpu.Draw(draw);
        }
        EndFrame(state, scene.device);
    }
    state.SetItemsProcessed(state.iterations() * objectCount);
}

// Buffers without an effect of their own, lit by the device.
void RenderDeviceLitDraws(benchmark::State& state) {
    Scene scene;
    SetCurrentEffectBuffer(scene.device, nullptr);
    SetRenderState(scene.device, renderLighting, 1);
    for (int i = 0; i < 8; i++) {
        scene.device.lights[i].active = true;
        scene.device.activeLights.push_back(i);
    }
    scene.buffer->flags = 0x8D;
    if (!VertexBufferAllocate(*scene.buffer, 3, 3)) {
        return;
    }
    Mat4 world;
    for (auto _ : state) {
        for (int i = 0; i < objectCount; i++) {
            world[12] = static_cast<float>(i);
            SetWorldMatrix(scene.device, world);
            SetCurrentVertexBuffer(scene.device, scene.buffer.get());
            DrawVertexBuffer(scene.device);
        }
        EndFrame(state, scene.device);
    }
    state.SetItemsProcessed(state.iterations() * objectCount);
}

BENCHMARK(RenderDeviceDraws)
    ->Name("Draws/Brackfen/10000")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(PlainLoopDraws)
    ->Name("Draws/PlainLoop/10000")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(RenderDeviceLitDraws)
    ->Name("LitDraws/Brackfen/10000")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

} // namespace
