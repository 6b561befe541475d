#pragma once

// Texts for hardware without a shading language, and what the emulator's records are made of. No
// program here runs them.

#include <string>
#include <string_view>
#include <vector>

#include "engine/shader/effect_state.h"
#include "engine/shader/shader_names.h"
#include "engine/shader/shader_text.h"

// A Direct3D 9 effect file with assembly of shader model 2 for all passes.
ShaderText WriteDirect3DAssembly(const EffectCompilerState& state);

// ARB programs of a pass. Without a pixel program in the effect there is no fragment program.
ShaderText WriteArbVertexProgram(const EffectCompilerState& state, int pass);
ShaderText WriteArbFragmentProgram(const EffectCompilerState& state, int pass);

// "mul r0,i.v0,WORLD[2]" in its pieces, with Direct3D's registers: "mul", "r0", "v0", "c2".
std::vector<std::string> Direct3DInstruction(const EffectCompilerState& state, EffectStage stage,
                                             std::string_view line);

// The constants of a program in the order of their registers: the effect's own ones, then those of
// every effect.
std::vector<EffectConstant> AssemblyConstants(const EffectCompilerState& state, EffectStage stage);
