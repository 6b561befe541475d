#pragma once

// The text of a compiled effect in whatever its target is: all passes in one, but for OpenGL the
// vertex program of the given one.

#include "engine/shader/effect_state.h"
#include "engine/shader/shader_text.h"

ShaderText WriteEffectTechnique(const EffectCompilerState& state, int pass);
