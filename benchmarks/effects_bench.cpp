// The effects of a scene with the best shadows, which the user waits for when a project is loaded,
// and what glslang takes for the same shaders.

#include <benchmark/benchmark.h>

#include "engine/render/scene_effects.h"
#include "engine/shader/effect_compiler.h"
#include "engine/shader/hlsl_programs.h"
#include "platform/files/program_folders.h"
#include "platform/jobs/jobs.h"
#include "platform/shaders/hlsl.h"

namespace {

std::vector<std::string> Sources() {
    const std::string folder = FindProgramFolders().program;
    std::vector<std::string> sources;
    for (const SceneEffect& effect : SceneEffects()) {
        sources.push_back(SceneEffectSource(folder, effect.name));
    }
    return sources;
}

struct Program {
    ShaderStage stage = ShaderStage::Vertex;
    std::string entryPoint;
    std::string text;
};

std::vector<Program> Translate(const std::string& source) {
    std::vector<Program> programs;
    EffectCompilerState effect;
    if (CompileEffectSource(effect, source, editorEffectFlags)) {
        for (int pass = 0; pass < static_cast<int>(effect.passes.size()); pass++) {
            const std::string number = std::to_string(pass);
            programs.push_back({ShaderStage::Vertex, "RenderPassVS" + number,
                                WriteHlslVertexShader(effect, pass).text});
            programs.push_back({ShaderStage::Pixel, "RenderPassPS" + number,
                                WriteHlslPixelShader(effect, pass).text});
        }
    }
    return programs;
}

void CompileShaders(benchmark::State& state, const std::vector<Program>& programs,
                    const std::string& cacheFolder = {}) {
    for (const Program& program : programs) {
        if (CompileHlsl({program.stage, program.text, program.entryPoint}, cacheFolder)
                .spirv.empty()) {
            state.SkipWithError("an effect doesn't compile");
        }
    }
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
    std::vector<std::vector<Program>> effects;
    for (const std::string& source : Sources()) {
        effects.push_back(Translate(source));
    }
    for (auto _ : state) {
        for (const std::vector<Program>& programs : effects) {
            CompileShaders(state, programs);
        }
    }
}
BENCHMARK(HlslToSpirv)->Name("Effects/glslang")->Apply(InMilliseconds);

void CompileAll(benchmark::State& state, const std::vector<std::string>& sources,
                const std::string& cacheFolder = {}) {
    ParallelFor(static_cast<int>(sources.size()), 1, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            CompileShaders(state, Translate(sources[i]), cacheFolder);
        }
    });
}

// From source to SPIR-V on all cores, the first time and later.
void FirstStart(benchmark::State& state) {
    const std::vector<std::string> sources = Sources();
    for (auto _ : state) {
        CompileAll(state, sources);
    }
}
BENCHMARK(FirstStart)->Name("EffectsFirstStart/Brackfen")->Apply(InMilliseconds);

void LaterStart(benchmark::State& state) {
    const std::vector<std::string> sources = Sources();
    const TemporaryFolder cache(FindProgramFolders().cache);
    CompileAll(state, sources, cache.Path());
    for (auto _ : state) {
        CompileAll(state, sources, cache.Path());
    }
}
BENCHMARK(LaterStart)->Name("EffectsLaterStart/Brackfen")->Apply(InMilliseconds);

} // namespace
