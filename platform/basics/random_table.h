#pragma once

// The fixed random sequence of scripts and generators: the first 65,536 numbers of a fresh
// RandomGenerator, round and round. Each game finds its cursor at the start (it is a run share).

#include <cstdint>
#include <span>

constexpr int randomTableSize = 65536;

struct RandomCursor {
    uint16_t position = 0;
};

std::span<const int32_t, randomTableSize> RandomTable();

inline int NextTableRandom(RandomCursor& cursor) {
    return RandomTable()[cursor.position++];
}
inline void ResetTableRandom(RandomCursor& cursor) {
    cursor = {};
}
