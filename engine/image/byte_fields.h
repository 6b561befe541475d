#pragma once

// Numbers at given places of a picture file. Bytes beyond its end read as 0.

#include <cstddef>
#include <cstdint>
#include <span>

inline uint8_t ByteAt(std::span<const uint8_t> bytes, size_t offset) {
    return offset < bytes.size() ? bytes[offset] : 0;
}

// Little-endian.
inline uint16_t U16At(std::span<const uint8_t> bytes, size_t offset) {
    return static_cast<uint16_t>(ByteAt(bytes, offset) | ByteAt(bytes, offset + 1) << 8);
}
inline uint32_t U32At(std::span<const uint8_t> bytes, size_t offset) {
    return U16At(bytes, offset) | uint32_t{U16At(bytes, offset + 2)} << 16;
}

// What follows the offset; empty when nothing does.
inline std::span<const uint8_t> BytesFrom(std::span<const uint8_t> bytes, size_t offset) {
    return offset < bytes.size() ? bytes.subspan(offset) : std::span<const uint8_t>();
}
