#pragma once

// Effect code into statements of HLSL, of a kind that other shading languages can share once its
// words are exchanged: every operand has exactly the components that its place needs.

#include <vector>

#include "engine/shader/effect_source.h"
#include "engine/shader/effect_state.h"
#include "engine/shader/shader_names.h"

struct StageSource {
    EffectStage stage = EffectStage::Vertex;
    std::vector<const std::vector<Statement>*> sections; // one after the other
    std::vector<const FunctionSource*> functions;        // of this pass
    std::vector<const FunctionSource*> earlierFunctions; // of passes before, latest first
    const std::vector<FunctionSource>* macros = nullptr;
};

// Fills the pass's program of this stage. What is wrong with the code becomes the state's error.
void TranslateStage(EffectCompilerState& state, EffectPass& pass, const StageSource& source);
