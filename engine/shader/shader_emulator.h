#pragma once

// Vertex programs that the processor carries out, for effects that were compiled for it. Nothing
// draws with them.

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/shader/effect_state.h"

struct EmulatorOperand {
    int place = 0; // among the program's registers
    bool isNegative = false;
    bool isRelative = false;                          // a0.x counts on from the place
    std::array<uint8_t, 4> components = {0, 1, 2, 3}; // that are read as x, y, z and w
    uint8_t mask = 0xF;                               // written: 1 x, 2 y, 4 z, 8 w
};

struct EmulatorInstruction {
    int opcode = 0;
    EmulatorOperand destination;
    EmulatorOperand first;
    EmulatorOperand second; // a matrix is the first of its four rows
};

using EmulatorRegister = std::array<float, 4>;

struct EmulatorProgram {
    std::vector<EmulatorInstruction> records;
    std::vector<EmulatorRegister> registers; // see FindEmulatorRegister
};

// The vertex program of a pass, with the constants whose values the effect gives.
EmulatorProgram BuildEmulatorProgram(const EffectCompilerState& state, int pass);

// Of an instruction such as "mul"; -1: the emulator has none.
int EmulatorOpcode(std::string_view name);

// Where a register of Direct3D 9 stands: r0, c12, v3, oPos, oD1, oT0 or a0. -1: there is none.
int FindEmulatorRegister(std::string_view name);

// Appends a record. Operands are written as in assembly; the second one can be missing. False: one
// names no register.
[[nodiscard]] bool AddEmulatorRecord(EmulatorProgram& program, int opcode,
                                     std::string_view destination, std::string_view first,
                                     std::string_view second);

void RunEmulatorProgram(EmulatorProgram& program);
