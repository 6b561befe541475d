#pragma once

// Eight bytes at once, the first one lowest.

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

static_assert(std::endian::native == std::endian::little);

inline uint64_t LoadWord(const uint8_t* bytes) {
    uint64_t word;
    std::memcpy(&word, bytes, sizeof(word));
    return word;
}

inline void StoreWord(uint8_t* bytes, uint64_t word) {
    std::memcpy(bytes, &word, sizeof(word));
}

// How many bytes agree, up to the limit. The first ones, as many as given, are known to.
inline size_t EqualBytes(const uint8_t* a, const uint8_t* b, size_t known, size_t limit) {
    size_t count = known;
    for (; count + 8 <= limit; count += 8) {
        const uint64_t difference = LoadWord(a + count) ^ LoadWord(b + count);
        if (difference != 0) {
            return count + static_cast<size_t>(std::countr_zero(difference)) / 8;
        }
    }
    while (count < limit && a[count] == b[count]) {
        count++;
    }
    return count;
}
