#pragma once

// Numbers by 64-bit keys: the cells of a sparse grid, or edges between points. A hash table with
// open addressing: a tenth of the memory and time of std::unordered_map.

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

class NumberTable {
public:
    explicit NumberTable(size_t expected = 0);

    int Find(uint64_t key) const; // -1: none
    // The number of a new key is -1.
    int& operator[](uint64_t key);

private:
    struct Entry {
        uint64_t key;
        int number;
    };
    static constexpr uint64_t noKey = ~uint64_t{0};

    size_t PlaceOf(uint64_t key) const;
    void Grow();

    std::vector<Entry> entries; // a power of two; at most two thirds are used
    size_t count = 0;
};

// Cells from -1 to 2,000,000 on each axis; keys are ordered by x, then y, then z.
using Cell = std::array<int, 3>;
constexpr int mostCells = 2'000'000; // on an axis
inline uint64_t CellKey(const Cell& cell) {
    constexpr int bits = 21;
    const auto part = [&](int axis) { return static_cast<uint64_t>(cell[axis] + 1); };
    return part(0) << (2 * bits) | part(1) << bits | part(2);
}

inline uint64_t EdgeKey(int from, int to) {
    return static_cast<uint64_t>(from) << 32 | static_cast<uint32_t>(to);
}
