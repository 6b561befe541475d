#pragma once

// Packed bytes with what is needed to unpack them.

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

// What was done to the bytes before they were packed. Byte differences are modulo 256.
enum class Prefilter : int32_t {
    None = 0,
    HalvesDelta2 = 1, // even positions, then odd ones, of the differences to two bytes earlier
    Delta1 = 2,       // difference to the byte before: heights
    Delta4 = 3,       // to four bytes earlier: RGBA pixels
    Delta3 = 4,       // to three bytes earlier: RGB pixels
};

struct CompressedBlock {
    Prefilter kind = Prefilter::None;
    size_t size = 0; // bytes after unpacking
    std::vector<uint8_t> data;
};
