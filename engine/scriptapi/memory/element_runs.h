#pragma once

// Offsets and counts from scripts, cut to what a variable holds.

#include <algorithm>
#include <cstdint>
#include <span>

// As many of `count` elements from the offset on as there are. None if the offset is outside.
template <class T>
std::span<T> RunOf(std::span<T> all, int64_t offset, int64_t count = INT64_MAX) {
    if (offset < 0 || offset >= std::ssize(all) || count <= 0) {
        return {};
    }
    return all.subspan(offset, std::min(count, std::ssize(all) - offset));
}
