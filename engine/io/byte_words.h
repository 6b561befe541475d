#pragma once

// Eight bytes at once, the first one lowest. Bytes behind the end of the data may be touched.

#include <bit>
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
