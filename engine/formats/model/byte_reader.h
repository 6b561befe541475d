#pragma once

// Reads the formats that are binary, in either byte order, from bytes that it borrows.

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

#include "engine/math/vectors.h"

// Reads past the end give zeros and set `failed`, which stays set. Ask Holds before a count from
// the file sizes anything.
struct ByteReader {
    std::span<const uint8_t> bytes;
    bool bigEndian = false;
    size_t position = 0;
    bool failed = false;

    size_t Left() const { return bytes.size() - position; }

    // Whether so many records of this size are left.
    bool Holds(int64_t count, size_t size) const {
        return count >= 0 && static_cast<uint64_t>(count) <= Left() / size;
    }

    void Seek(int64_t offset) {
        const bool inside = offset >= 0 && static_cast<uint64_t>(offset) <= bytes.size();
        position = inside ? static_cast<size_t>(offset) : bytes.size();
        failed = failed || !inside;
    }

    // Empty if there are fewer.
    std::span<const uint8_t> Take(size_t count) {
        if (count > Left()) {
            Seek(-1);
            return {};
        }
        position += count;
        return bytes.subspan(position - count, count);
    }

    // Of a little-endian file also a record without gaps.
    template <typename Number>
    Number Read() {
        static_assert(std::endian::native == std::endian::little);
        if (sizeof(Number) > Left()) {
            Seek(-1);
            return {};
        }
        std::array<uint8_t, sizeof(Number)> stored;
        std::memcpy(stored.data(), bytes.data() + position, sizeof(Number));
        position += sizeof(Number);
        if (bigEndian) {
            std::reverse(stored.begin(), stored.end());
        }
        return std::bit_cast<Number>(stored);
    }

    Vec2 ReadVec2() { return {Read<float>(), Read<float>()}; }
    Vec3 ReadVec3() { return {Read<float>(), Read<float>(), Read<float>()}; }

    // A field of this size, up to its first zero.
    std::string_view ReadText(size_t size) {
        const std::span<const uint8_t> field = Take(size);
        const std::string_view text(reinterpret_cast<const char*>(field.data()), field.size());
        return text.substr(0, text.find('\0'));
    }

    // Up to the next zero, which must be there.
    std::string_view ReadText() {
        const auto start = bytes.begin() + position;
        return ReadText(std::find(start, bytes.end(), 0) - start + 1);
    }
};
