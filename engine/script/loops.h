#pragma once

// Finds the loops of a function, which are where a jump goes back.

#include <cstdint>
#include <vector>

struct ScriptFunction;

// For each instruction:
struct LoopMap {
    std::vector<uint8_t> isTarget; // something jumps there
    std::vector<int> depths;       // loops around it
    std::vector<uint16_t> regions; // 0: it stands in no loop; else the number of the outermost one
    int regionCount = 1;
};

LoopMap FindLoops(const ScriptFunction& function);
