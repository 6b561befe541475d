#pragma once

// Decides which cells native code holds in registers.
//
// Outside of loops these are temporaries only; variables stay in their cells, as most code runs
// once for each call. A loop, with all loops in it, also gets registers for the variables that it
// uses most. They are loaded where it is entered and stored where it is left.

#include <cstdint>
#include <vector>

#include "engine/script/decode.h"
#include "engine/script/loops.h"
#include "engine/script/ranges.h"

struct ScriptFunction;

struct HeldCell {
    int cell = 0;
    CellClass type = CellClass::Int;
    uint8_t number = 0; // of the general register, or for floats and numbers of the vector register
    bool isVariable = false;
    bool isWritten = false;
    bool isWidened = false; // a float that is held as a number, because it is mostly read as one
};

// An int, a float or a vector that lies in the memory of the program or the function. What is
// written to it also goes to memory, so that all others see it.
struct HeldPlace {
    DecodedBase place;
    CellClass type = CellClass::Int; // of a vector Float
    int width = 1;                   // of a vector: its floats
    uint8_t number = 0;
    bool isShared = false; // others may write it, too: it is compared before each use
};

struct CodeRegion {
    std::vector<HeldCell> held;
    std::vector<HeldPlace> places;
};

// The operand of an instruction that computes with vectors; cell -1: it is none. The first one is
// its result.
DecodedBase VectorOperand(const DecodedInstruction& instruction, int base);

// The int or float in memory that an instruction loads or stores; cell -1: none.
HeldPlace ScalarPlace(const DecodedInstruction& instruction);
bool IsSamePlace(const HeldPlace& a, const HeldPlace& b);

// What an instruction reads.
struct CellRead {
    int cell = 0;
    CellClass type = CellClass::Int;
};
constexpr int maximumReads = 6;

// In the order left, right, index, bases; those that it doesn't have get cell -1.
std::array<CellRead, maximumReads> ReadsOf(const DecodedInstruction& instruction);

struct RegisterPlan {
    std::vector<DecodedInstruction> instructions;
    LoopMap loops;
    CountedLoops counted;
    std::vector<InstructionRanges> ranges;
    // The sum in "x = x * a + b" or "x -= a * b" in a loop, all of them floats. The product is the
    // instruction before it.
    std::vector<uint8_t> isCarriedSum;
    std::vector<CodeRegion> regions;      // the first one is all that stands in no loop
    std::vector<uint8_t> readsFromMemory; // a bit for each read: what it needs isn't in a register
    std::vector<uint8_t> writesToMemory;  // the result is also needed in its cells
};

struct RegisterPool {
    std::vector<uint8_t> general, vector;   // those that may be used, the best ones first
    const std::vector<bool>& sharedGlobals; // which others may change at any time
    bool hasFma = false;                    // else no sum counts as carried
};

RegisterPlan PlanRegisters(const ScriptFunction& function, const RegisterPool& pool);
