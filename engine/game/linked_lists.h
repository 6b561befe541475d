#pragma once

// The lists of ints that scripts keep in numbered arrays. Scripts call them linked lists, but reach
// their values by position, so they are vectors.

#include <array>
#include <cstdint>
#include <vector>

constexpr int linkedListArrayCount = 128;
constexpr int mostListsOfArray = 1 << 22;
constexpr int mostValuesOfList = 1 << 26;

using IntList = std::vector<int32_t>;

// A run share.
struct LinkedListArrays {
    std::array<std::vector<IntList>, linkedListArrayCount> arrays; // empty: not allocated
};
