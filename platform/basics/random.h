#pragma once

// The system's one random generator. Its results run from 0 to 32767 on every platform, because
// scripts and stored settings divide by that.

#include <array>
#include <cstdint>

constexpr int randomMaximum = 32767;

struct RandomGenerator {
    uint32_t state = 1;
};

// The next number, 0 to randomMaximum.
int NextRandom(RandomGenerator& generator);

// The next number as a fraction, 0 to 1, both included.
float NextRandomFraction(RandomGenerator& generator);

// 1,000 fixed numbers, 0 to randomMaximum: loading a project and replaying operations with them
// gives the same results every time.
const std::array<int32_t, 1000>& OperationRandomTable();
