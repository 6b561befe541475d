#pragma once

// A hash for finding things again and for noticing damage, the same on every machine. It doesn't
// resist anyone who wants two texts with one hash.

#include <cstdint>
#include <span>

// FNV-1a
inline uint64_t HashBytes(std::span<const uint8_t> bytes) {
    uint64_t hash = 0xCBF29CE484222325;
    for (const uint8_t byte : bytes) {
        hash = (hash ^ byte) * 0x100000001B3;
    }
    return hash;
}

// Of a few whole numbers, and much quicker than of their bytes.
template <typename... Numbers>
uint64_t HashNumbers(Numbers... numbers) {
    uint64_t hash = 0xCBF29CE484222325;
    for (const uint64_t number : {static_cast<uint64_t>(numbers)...}) {
        hash = (hash ^ number) * 0x9E3779B97F4A7C15;
        hash ^= hash >> 32;
    }
    return hash;
}
