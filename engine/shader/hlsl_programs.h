#pragma once

// The complete HLSL text of a pass, for shader models 4 and 5. Entry points are "RenderPassVS0" and
// "RenderPassPS0", with the number of the pass.

#include "engine/shader/effect_state.h"
#include "engine/shader/shader_text.h"

ShaderText WriteHlslVertexShader(const EffectCompilerState& state, int pass);
ShaderText WriteHlslPixelShader(const EffectCompilerState& state, int pass);
