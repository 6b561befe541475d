#include "platform/basics/number_table.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <utility>

NumberTable::NumberTable(size_t expected)
    : entries(std::bit_ceil(std::max<size_t>(expected + expected / 2, 16)), {noKey, -1}) {}

int NumberTable::Find(uint64_t key) const {
    return entries[PlaceOf(key)].number; // an unused entry has -1
}

int& NumberTable::operator[](uint64_t key) {
    assert(key != noKey);
    size_t place = PlaceOf(key);
    if (entries[place].key == noKey) {
        if (3 * (count + 1) > 2 * entries.size()) {
            Grow();
            place = PlaceOf(key);
        }
        entries[place].key = key;
        count++;
    }
    return entries[place].number;
}

size_t NumberTable::PlaceOf(uint64_t key) const {
    constexpr uint64_t multiplier = 0x9E3779B97F4A7C15; // 2^64 / golden ratio
    const size_t mask = entries.size() - 1;
    size_t place = (key ^ key >> 32) * multiplier >> (64 - std::countr_zero(entries.size()));
    while (entries[place].key != key && entries[place].key != noKey) {
        place = (place + 1) & mask;
    }
    return place;
}

void NumberTable::Grow() {
    const std::vector<Entry> old =
        std::exchange(entries, std::vector<Entry>(2 * entries.size(), {noKey, -1}));
    for (const Entry& entry : old) {
        if (entry.key != noKey) {
            entries[PlaceOf(entry.key)] = entry;
        }
    }
}
