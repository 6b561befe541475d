// 100,000 particles in each frame: their motion, and what drawing them costs the processor. The
// device records its draws and has no GPU behind it.

#include <benchmark/benchmark.h>

#include "engine/render/render_device.h"
#include "engine/runtime/particles/petals.h"
#include "engine/scene/drawing/petal_drawing.h"
#include "platform/gpu/recording_gpu.h"

namespace {

constexpr int petalCount = 100000;
constexpr float side = 100;

PetalSystem MakeSparks(PetalKind kind) {
    PetalSystem system = {.capacity = petalCount, .minimumY = -1e9f, .maximumY = 1e9f};
    const auto along = [&] {
        return side * (static_cast<float>(NextRandom(system.random)) / 32768 - 0.5f);
    };
    for (int i = 0; i < petalCount; i++) {
        const float x = along(), y = along(), z = along();
        EmitPetal(system, {.kind = kind,
                           .position = {x, y, z},
                           .colour = {1, 1, 1},
                           .velocity = {0, -1, 0},
                           .radius = 1,
                           .texture = 1});
    }
    return system;
}

void StepParticles(benchmark::State& state) {
    PetalSystem system = MakeSparks(PetalKind::Particule);
    for (auto _ : state) {
        UpdatePetals(system, {.time = 0.0001f}); // so that none ends
    }
    state.counters["particles"] = static_cast<double>(system.petals.size());
}
BENCHMARK(StepParticles)
    ->Name("Step of 100000 particles/Brackfen")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// In a full system, where each takes the place of another.
void EmitIntoFullSystem(benchmark::State& state) {
    PetalSystem system = MakeSparks(PetalKind::Particule);
    for (auto _ : state) {
        UpdatePetals(system, {.time = 0.0001f});
        for (int i = 0; i < 1000; i++) {
            EmitPetal(system, {.kind = PetalKind::Particule});
        }
    }
}
BENCHMARK(EmitIntoFullSystem)
    ->Name("Step, and 1000 new ones in a full system/Brackfen")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

struct Screen {
    RenderDevice device;
    PetalView view = {.eye = {0, 0, -side}};

    Screen() {
        device.gpu = std::make_unique<RecordingGpuDevice>();
        if (!CreateOrResizeDevice(device, 1920, 1080)) {
            std::abort();
        }
        SetProjectionForSize(device, 1920, 1080);
        Mat4 toView;
        Mat4Translate(toView, 0, 0, side);
        SetViewMatrix(device, toView);
    }

    template <class Draw>
    void Measure(benchmark::State& state, const Draw& draw) {
        for (auto _ : state) {
            BeginFrame(device);
            draw();
            state.counters["draws"] = device.statistics.draws;
            SetScreenTarget(device);
            PresentFrame(device);
        }
    }
};

void DrawParticles(benchmark::State& state) {
    Screen screen;
    const PetalSystem system = MakeSparks(PetalKind::Groove);
    screen.Measure(state, [&] { DrawPetalQuads(screen.device, system, screen.view); });
}
BENCHMARK(DrawParticles)
    ->Name("Frame of 100000 particles/Brackfen")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void DrawRestingParticles(benchmark::State& state) {
    Screen screen;
    PetalSystem system = MakeSparks(PetalKind::Impostor);
    const PetalCards cards = MakePetalCards(screen.device, system);
    std::shared_ptr<VertexBuffer> effect;
    screen.Measure(state, [&] { DrawPetalCards(screen.device, effect, system, cards); });
}
BENCHMARK(DrawRestingParticles)
    ->Name("Frame of 100000 resting particles/Brackfen")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

} // namespace
