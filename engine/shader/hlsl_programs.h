#pragma once

// HLSL texts of a compiled effect. Entry points are "RenderPassVS0" and "RenderPassPS0", with the
// number of the pass.

#include "engine/shader/effect_state.h"
#include "engine/shader/shader_text.h"

// A pass, for shader models 4 and 5.
ShaderText WriteHlslVertexShader(const EffectCompilerState& state, int pass);
ShaderText WriteHlslPixelShader(const EffectCompilerState& state, int pass);

// All passes in one Direct3D effect file, with the technique that compiles them.
ShaderText WriteHlslEffect(const EffectCompilerState& state);
