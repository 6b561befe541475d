#pragma once

// The complete HLSL text of a pass, for shader models 4 and 5. Entry points are "RenderPassVS0" and
// "RenderPassPS0", with the number of the pass.

#include <string>
#include <vector>

#include "engine/shader/effect_state.h"

struct ShaderText {
    std::string text;
    std::vector<int> sourceLines; // of the effect's source for each line of the text; -1: none
};

ShaderText WriteHlslVertexShader(const EffectCompilerState& state, int pass);
ShaderText WriteHlslPixelShader(const EffectCompilerState& state, int pass);

// The line of the effect's source, counted from 0, that a compiler's message about the text means;
// its lines count from 1. -1: none.
int MapGeneratedLineToScript(const ShaderText& text, int line);
