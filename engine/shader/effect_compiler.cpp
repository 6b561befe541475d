#include "engine/shader/effect_compiler.h"

#include <algorithm>

#include "engine/shader/effect_source.h"
#include "engine/shader/fixed_function.h"
#include "engine/shader/shader_translation.h"

namespace {

constexpr uint32_t forcedHighLevel = effectHighLevel | effectHighLevel10 | effectMetal;

bool CanRun(const TechniqueSource& technique, uint32_t flags) {
    const int bits = technique.bits | (flags & forcedHighLevel ? techniqueModel2 : 0);
    constexpr std::pair<int, uint32_t> needs[] = {
        {techniqueModel2, effectModel2},
        {techniqueShaders, effectShaders},
        {techniqueMultitexture, effectMultitexture},
        {techniqueDot3, effectDot3},
    };
    return std::ranges::all_of(
        needs, [&](const auto& need) { return !(bits & need.first) || (flags & need.second); });
}

EffectTarget ChooseTarget(const EffectSource& source, const TechniqueSource& technique,
                          uint32_t flags) {
    const bool isForced = flags & forcedHighLevel;
    if (flags & effectEmulator) {
        return EffectTarget::Emulator;
    }
    if (flags & effectMetal) {
        return EffectTarget::Metal;
    }
    if (flags & effectOpenGl) {
        return isForced || technique.bits & techniqueModel2 ? EffectTarget::Glsl
                                                            : EffectTarget::ArbAssembly;
    }
    const bool hasModel3 = std::ranges::any_of(
        source.techniques, [](const TechniqueSource& each) { return each.bits & techniqueModel3; });
    return isForced    ? EffectTarget::Hlsl
           : hasModel3 ? EffectTarget::Direct3D9
                       : EffectTarget::Direct3D9Assembly;
}

std::vector<const FunctionSource*> Pointers(const std::vector<FunctionSource>& functions) {
    std::vector<const FunctionSource*> pointers;
    for (const FunctionSource& function : functions) {
        pointers.push_back(&function);
    }
    return pointers;
}

void CompilePass(EffectCompilerState& state, const EffectSource& source,
                 const TechniqueSource& technique, size_t index) {
    const PassSource& passSource = technique.passes[index];
    EffectPass pass;
    pass.renderStates = passSource.renderStates;
    StageSource vertex{EffectStage::Vertex, {}, Pointers(passSource.functions), {}, &source.macros};
    for (const auto& [output, statements] : passSource.vertexSections) {
        pass.outputs |= output;
        vertex.sections.push_back(&statements);
    }
    StageSource pixel{
        EffectStage::Pixel, {}, Pointers(passSource.pixelFunctions), {}, &source.macros};
    for (size_t earlier = index; earlier-- > 0;) {
        const PassSource& other = technique.passes[earlier];
        std::ranges::copy(Pointers(other.functions), std::back_inserter(vertex.earlierFunctions));
        std::ranges::copy(Pointers(other.pixelFunctions),
                          std::back_inserter(pixel.earlierFunctions));
    }
    TranslateStage(state, pass, vertex);
    // Older hardware does by its states what shaders have to do since.
    const bool hasAlphaTest = state.target > EffectTarget::Metal;
    const bool hasTextureStages = state.target > EffectTarget::Direct3D9;
    if (passSource.shader && state.target != EffectTarget::Emulator) {
        pixel.sections.push_back(&*passSource.shader);
        TranslateStage(state, pass, pixel);
    } else if (!hasTextureStages) {
        AddTextureStages(pass);
    }
    if (!hasAlphaTest) {
        AddAlphaTest(pass);
    }
    state.passes.push_back(std::move(pass));
}

} // namespace

void ResetEffectCompilerState(EffectCompilerState& state, int vertexAnimMode) {
    state = {};
    state.vertexAnimMode = vertexAnimMode;
}

bool CompileEffectSource(EffectCompilerState& state, std::string_view source, uint32_t flags) {
    EffectSource read;
    if (!ReadEffectSource(source, read, state)) {
        return false;
    }
    const auto technique = std::ranges::find_if(
        read.techniques, [&](const TechniqueSource& each) { return CanRun(each, flags); });
    if (technique == read.techniques.end()) {
        return true;
    }
    state.target = ChooseTarget(read, *technique, flags);
    state.selectedTechnique = static_cast<int>(technique - read.techniques.begin());
    for (size_t pass = 0; pass < technique->passes.size() && !state.error; pass++) {
        CompilePass(state, read, *technique, pass);
    }
    return !state.error;
}
