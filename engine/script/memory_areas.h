#pragma once

// Which memory addresses in cells lead to: for those who keep copies of it in registers.

#include <vector>

#include "engine/script/decode.h"

struct ScriptFunction;

// Bytes behind the address in a cell.
struct MemoryArea {
    int base = -1;
    int64_t offset = 0, bytes = 0;
};

// The addresses of elements are computed while the function runs; what is known is their array.
struct MemoryAreas {
    explicit MemoryAreas(const ScriptFunction& function);

    const ScriptFunction& function;
    std::vector<MemoryArea> arrays; // for each cell; base -1: it holds no element's address
};

// To be called for each instruction in turn.
void NoteElementAddress(MemoryAreas& areas, const ScriptInstruction& instruction,
                        const DecodedInstruction& decoded);

// Whether writing to one changes the other.
bool MayMeet(const MemoryAreas& areas, const MemoryArea& a, const MemoryArea& b);
