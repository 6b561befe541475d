// Decoding the textures of a large project.

#include <benchmark/benchmark.h>

#include "engine/image/png.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/texture_loading.h"
#include "platform/basics/random.h"
#include "platform/jobs/jobs.h"

#ifdef HAVE_SPNG
#include <spng.h>
#endif

namespace {

constexpr int textureCount = 400;
constexpr int side = 512;

const std::vector<uint8_t>& StoredTexture() {
    static const std::vector<uint8_t> png = [] {
        ImageBuffer picture;
        (void)CreateImage(picture, side, side);
        RandomGenerator random;
        for (size_t i = 0; i < picture.pixels.size(); i++) {
            picture.pixels[i] = static_cast<uint8_t>(i / 64 + NextRandom(random) % 8);
        }
        return EncodePngRgb(picture, 2);
    }();
    return png;
}

void InMilliseconds(benchmark::internal::Benchmark* benchmark) {
    benchmark->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
}

void DecodeTextures(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        SceneRecord scene;
        for (int i = 0; i < textureCount; i++) {
            scene.textureSlots[i].used = true;
            scene.textureSlots[i].encodedData = StoredTexture();
        }
        state.ResumeTiming();
        DecodeAllSlots(scene, 0);
        benchmark::DoNotOptimize(scene.textureSlots[0].picture.Held()->pixels.data());
    }
}
BENCHMARK(DecodeTextures)->Name("DecodeTextures/Brackfen")->Apply(InMilliseconds);

#ifdef HAVE_SPNG
// grain: pictures that a thread takes at a time.
void DecodeTexturesSpng(benchmark::State& state, int grain) {
    for (auto _ : state) {
        std::vector<std::vector<uint8_t>> pictures(textureCount);
        ParallelFor(textureCount, grain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                std::vector<uint8_t>& pixels = pictures[i];
                pixels.resize(size_t{4} * side * side);
                spng_ctx* context = spng_ctx_new(0);
                spng_set_png_buffer(context, StoredTexture().data(), StoredTexture().size());
                spng_decode_image(context, pixels.data(), pixels.size(), SPNG_FMT_RGBA8, 0);
                spng_ctx_free(context);
            }
        });
    }
}
BENCHMARK_CAPTURE(DecodeTexturesSpng, all, 1)
    ->Name("DecodeTextures/libspng, all cores")
    ->Apply(InMilliseconds);
BENCHMARK_CAPTURE(DecodeTexturesSpng, one, textureCount)
    ->Name("DecodeTextures/libspng, one thread")
    ->Apply(InMilliseconds);
#endif

} // namespace
