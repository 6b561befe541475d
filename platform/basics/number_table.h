#pragma once

// Numbers by 64-bit keys: the cells of a sparse grid, or edges between points. A hash table with
// open addressing: a tenth of the memory and time of std::unordered_map.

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
