#pragma once

// Finds the values that ints and whole numbers can have. Native code leaves out the checks that
// can't fail: of indices, overflows and signs.

#include <cstdint>
#include <limits>
#include <vector>

#include "engine/script/decode.h"
#include "engine/script/loops.h"

struct ScriptFunction;

// Both ends belong to it. Of what nothing is known: any int.
struct ValueRange {
    int64_t low = std::numeric_limits<int32_t>::min();
    int64_t high = std::numeric_limits<int32_t>::max();

    bool operator==(const ValueRange&) const = default;
};

struct InstructionRanges {
    ValueRange left, right, index;
    ValueRange result; // before an int cuts it or wraps it around
};

inline bool FitsInt(const ValueRange& range) {
    return range.low >= ValueRange().low && range.high <= ValueRange().high;
}

// For each instruction, after FindWholeNumbers.
std::vector<InstructionRanges> FindRanges(const ScriptFunction& function, const LoopMap& loops,
                                          const CountedLoops& counted,
                                          const std::vector<DecodedInstruction>& instructions);
