#pragma once

// Loops over thousands of objects mostly wait for memory, as each one is a record of its own. They
// ask for the fields that they read, so that these are there some rounds later.

#include <memory>
#include <vector>

#include "engine/mesh/object3d.h"

constexpr size_t fetchRoundsAhead = 12;

template <auto... fields>
[[gnu::always_inline]] inline void FetchFields(const Object3D& object) {
    (__builtin_prefetch(&(object.*fields)), ...);
}

template <auto... fields>
[[gnu::always_inline]] inline void FetchAhead(const std::vector<std::unique_ptr<Object3D>>& objects,
                                              size_t now) {
    if (now + fetchRoundsAhead < objects.size()) {
        FetchFields<fields...>(*objects[now + fetchRoundsAhead]);
    }
}

// Whole records that lie side by side. Processors fetch these ahead by themselves, but too late.
template <typename Record>
[[gnu::always_inline]] inline void FetchRecordAhead(const std::vector<Record>& records,
                                                    size_t now) {
    constexpr size_t cacheLine = 64;
    if (now + fetchRoundsAhead < records.size()) {
        const auto* bytes = reinterpret_cast<const char*>(&records[now + fetchRoundsAhead]);
#pragma GCC unroll 16
        for (size_t offset = 0; offset < sizeof(Record); offset += cacheLine) {
            __builtin_prefetch(bytes + offset);
        }
    }
}
