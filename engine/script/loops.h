#pragma once

// Finds the loops of a function, which are where a jump goes back.

#include <cstdint>
#include <vector>

#include "engine/script/decode.h"

struct ScriptFunction;

// For each instruction:
struct LoopMap {
    std::vector<uint8_t> isTarget;              // something jumps there
    std::vector<int> firstSources, lastSources; // the instructions that do; none: count, -1
    std::vector<int> depths;                    // loops around it
    std::vector<uint16_t> regions; // 0: it stands in no loop; else the number of the outermost one
    int regionCount = 1;
};

// By x instructions from the next one on. A switch has a table.
bool IsJump(const ScriptInstruction& instruction);

LoopMap FindLoops(const ScriptFunction& function);

// A loop like "for (i = 0; i < 10; i++)" in which nobody else changes i.
struct CountedLoop {
    int first = 0, last = 0;  // its body and the instruction that counts
    int counter = -1;         // the variable's cell
    int32_t from = 0, to = 0; // what the body sees is not below from, but below to
    int rounds = 0;           // at most
    bool isInnermost = false; // and calls nothing
    int outer = -1;           // the counted loop around it
};

struct CountedLoops {
    std::vector<CountedLoop> loops;
    std::vector<int> innermost; // for each instruction the loop that it stands in; -1: none
};

CountedLoops FindCountedLoops(const ScriptFunction& function, const LoopMap& map,
                              const std::vector<DecodedInstruction>& instructions);
