#pragma once

// Unpacks the deflate format (RFC 1951) as the system's own encoder writes it: no block is marked
// as the last, so the stream ends when the output is full, and the code lengths may leave part of
// the code space unused. Other inflaters refuse that; they are faster on ordinary streams
// (packing.h).

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

struct DeflateEnd {
    size_t bytesUsed; // of the packed ones, when the output was full
    bool lastBlock;   // in a block marked as the last, as only other encoders write it
};

// Fills the output. No value: the stream is damaged or ends too early.
std::optional<DeflateEnd> DeflateDecode(std::span<const uint8_t> packed, std::span<uint8_t> output);

// True when packed data of this length can hold so many bytes. Test it before allocating them.
constexpr bool MayUnpackTo(size_t packedLength, size_t size) {
    constexpr size_t highestRatio = 1032; // 258 bytes in two bits
    return size / highestRatio <= packedLength;
}
