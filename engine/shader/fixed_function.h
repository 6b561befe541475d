#pragma once

// What older hardware did for pixels by render states, and shaders do now.

#include "engine/shader/effect_state.h"

// Appends the alpha test of the pass's states to its pixel program.
void AddAlphaTest(EffectPass& pass);

// The pixel program of a pass without one: its texture stages.
void AddTextureStages(EffectPass& pass);
