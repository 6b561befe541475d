#pragma once

// Translated instructions, "mul r0,i.v0,c.P[2].xyz", and the constants that they read. The writers
// for hardware without a shading language and the emulator start from these.

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/shader/effect_state.h"
#include "engine/shader/shader_names.h"

struct AssemblyOperand {
    std::string sign;     // "-" or nothing
    std::string name;     // "r0", "i.v0", "c.P", "0.5f"
    std::string index;    // without its brackets: "2", "a0.x" or nothing
    std::string selector; // ".xyz" or nothing
};

struct AssemblyInstruction {
    std::string opcode;
    std::vector<AssemblyOperand> operands; // the destination first
};

AssemblyInstruction ReadInstruction(std::string_view line);

// In the order of their registers: the effect's own ones, then those of every effect. Here those
// with a value take registers, too.
std::vector<EffectConstant> AssemblyConstants(const EffectCompilerState& state, EffectStage stage);
