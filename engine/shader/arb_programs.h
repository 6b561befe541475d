#pragma once

// OpenGL programs in ARB assembly, for effects that were compiled to it. Players take GLSL.

#include "engine/shader/effect_state.h"
#include "engine/shader/shader_text.h"

ShaderText WriteArbVertexProgram(const EffectCompilerState& state, int pass);

// Empty: the pass has no pixel program.
ShaderText WriteArbFragmentProgram(const EffectCompilerState& state, int pass);
