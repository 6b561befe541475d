// The effects that the device needs at start, and what glslang takes for the same shaders.

#include <benchmark/benchmark.h>

#include "engine/shader/builtin_effects.h"
#include "engine/shader/effect_compiler.h"
#include "engine/shader/hlsl_programs.h"
#include "platform/files/program_folders.h"
#include "platform/jobs/jobs.h"
#include "platform/shaders/hlsl.h"

namespace {

std::vector<std::string> Sources() {
    const std::string folder = FindProgramFolders().program;
    std::vector<std::string> sources;
    for (const BuiltinEffect& effect : BuiltinEffects()) {
        sources.push_back(LoadBuiltinEffect(folder, effect.name).value_or(""));
    }
    return sources;
}

struct Programs {
    std::string vertex;
    std::string pixel;
};

Programs Translate(const std::string& source) {
    EffectCompilerState effect;
    if (!CompileEffectSource(effect, source, editorEffectFlags)) {
        return {};
    }
    return {WriteHlslVertexShader(effect, 0).text, WriteHlslPixelShader(effect, 0).text};
}

void CompileShaders(const Programs& programs, const std::string& cacheFolder = {}) {
    const auto compile = [&](ShaderStage stage, const std::string& text, const char* entryPoint) {
        benchmark::DoNotOptimize(CompileHlsl({stage, text, entryPoint}, cacheFolder));
    };
    compile(ShaderStage::Vertex, programs.vertex, "RenderPassVS0");
    compile(ShaderStage::Pixel, programs.pixel, "RenderPassPS0");
}

void InMilliseconds(benchmark::internal::Benchmark* bench) {
    bench->Unit(benchmark::kMillisecond)->UseRealTime();
}

void EffectsToHlsl(benchmark::State& state) {
    const std::vector<std::string> sources = Sources();
    for (auto _ : state) {
        for (const std::string& source : sources) {
            benchmark::DoNotOptimize(Translate(source));
        }
    }
}
BENCHMARK(EffectsToHlsl)->Name("Effects/Brackfen")->Apply(InMilliseconds);

void HlslToSpirv(benchmark::State& state) {
    std::vector<Programs> programs;
    for (const std::string& source : Sources()) {
        programs.push_back(Translate(source));
    }
    for (auto _ : state) {
        for (const Programs& each : programs) {
            CompileShaders(each);
        }
    }
}
BENCHMARK(HlslToSpirv)->Name("Effects/glslang")->Apply(InMilliseconds);

void CompileAll(benchmark::State& state, const std::string& cacheFolder) {
    const std::vector<std::string> sources = Sources();
    for (auto _ : state) {
        ParallelFor(static_cast<int>(sources.size()), 1, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                CompileShaders(Translate(sources[i]), cacheFolder);
            }
        });
    }
}

// From source to SPIR-V on all cores, the first time and later.
void FirstStart(benchmark::State& state) {
    CompileAll(state, {});
}
BENCHMARK(FirstStart)->Name("EffectsFirstStart/Brackfen")->Apply(InMilliseconds);

void LaterStart(benchmark::State& state) {
    const TemporaryFolder cache(FindProgramFolders().cache);
    CompileAll(state, cache.Path());
}
BENCHMARK(LaterStart)->Name("EffectsLaterStart/Brackfen")->Apply(InMilliseconds);

} // namespace
