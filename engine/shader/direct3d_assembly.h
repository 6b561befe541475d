#pragma once

// Effects that were compiled to assembly for Direct3D 9, with shader model 2. No program here runs
// them.

#include <map>
#include <string>

#include "engine/shader/assembly_text.h"
#include "engine/shader/effect_state.h"
#include "engine/shader/shader_text.h"

// The effect file, with all passes.
ShaderText WriteDirect3DAssembly(const EffectCompilerState& state);

// What stands for a name.
struct Direct3DRegister {
    std::string name;    // "v2"; of a constant "c"
    int number = -1;     // of a constant
    int elementSize = 1; // registers from one element to the next
};

using Direct3DRegisters = std::map<std::string, Direct3DRegister>;

Direct3DRegisters FindDirect3DRegisters(const EffectCompilerState& state, EffectStage stage);

// "-c12.xyz" or "c[4+a0.x]"
std::string Direct3DOperand(const Direct3DRegisters& registers, const AssemblyOperand& operand);
