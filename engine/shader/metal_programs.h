#pragma once

// The Metal text of an effect that was compiled for it: all passes, whose functions are
// "RenderPassVS0" and "RenderPassPS0", with the number of the pass. No program here runs it.

#include "engine/shader/effect_state.h"
#include "engine/shader/shader_text.h"

ShaderText WriteMetalEffect(const EffectCompilerState& state);
