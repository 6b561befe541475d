#pragma once

// A counting sort on all processors: the items of large meshes by the number of their group.

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <numeric>
#include <span>

#include "engine/mesh/packed_mesh.h"

// Those of group g stand from first[g] to first[g + 1].
template <typename Item>
struct GroupedItems {
    PackedArray<int> first;
    PackedArray<Item> items;

    int GroupCount() const { return static_cast<int>(first.size()) - 1; }
    std::span<const Item> operator[](int group) const {
        return {items.data() + first[group], items.data() + first[group + 1]};
    }
};

constexpr int maximumPartitions = 256; // of the groups, in GroupItems

// Stores make(i) for each number i, within its group in the order of the numbers. Groups outside 0
// to groupCount - 1 leave an item out.
template <typename Make>
auto GroupItems(std::span<const int> groupOf, int groupCount, Make make) {
    using Item = decltype(make(0));

    // First into partitions of neighbouring groups, then within each of them: what a thread writes
    // stays in its cache both times. Few items make one partition, on the calling thread.
    const int itemCount = static_cast<int>(groupOf.size());
    const int chunkCount = (itemCount + parallelGrain - 1) / parallelGrain;
    const int shift = itemCount <= parallelGrain
                          ? 30
                          : std::bit_width(static_cast<uint32_t>(groupCount) / maximumPartitions);
    const int partitionCount = (groupCount >> shift) + 1;
    const auto partitionOf = [&](int item) {
        const int group = groupOf[item];
        return group >= 0 && group < groupCount ? group >> shift : -1;
    };

    // Where the items of each chunk start in each partition. Chunks are ranges of items.
    std::vector<int> starts(static_cast<size_t>(partitionCount) * chunkCount + 1);
    ParallelFor(itemCount, parallelGrain, [&](int begin, int end) {
        std::array<int, maximumPartitions + 1> counts = {}; // the first of items that are left out
        for (int item = begin; item < end; item++) {
            counts[partitionOf(item) + 1]++;
        }
        for (int partition = 0; partition < partitionCount; partition++) {
            starts[partition * chunkCount + begin / parallelGrain + 1] = counts[partition + 1];
        }
    });
    std::partial_sum(starts.begin(), starts.end(), starts.begin());

    struct Entry {
        int group;
        Item item;
    };
    PackedArray<Entry> partitioned(starts.back());
    ParallelFor(itemCount, parallelGrain, [&](int begin, int end) {
        std::array<int, maximumPartitions> next;
        for (int partition = 0; partition < partitionCount; partition++) {
            next[partition] = starts[partition * chunkCount + begin / parallelGrain];
        }
        for (int item = begin; item < end; item++) {
            if (const int partition = partitionOf(item); partition >= 0) {
                partitioned[next[partition]++] = {groupOf[item], make(item)};
            }
        }
    });

    GroupedItems<Item> groups;
    groups.first.resize(groupCount + 1);
    groups.items.resize(partitioned.size());
    groups.first[groupCount] = static_cast<int>(partitioned.size());
    ParallelFor(partitionCount, 1, [&](int partition, int) {
        const int firstGroup = partition << shift;
        const int groupsHere = std::min(1 << shift, groupCount - firstGroup);
        const std::span<const Entry> entries(
            partitioned.data() + starts[partition * chunkCount],
            partitioned.data() + starts[(partition + 1) * chunkCount]);
        std::vector<int> next(groupsHere + 1);
        for (const Entry& entry : entries) {
            next[entry.group - firstGroup + 1]++;
        }
        next[0] = starts[partition * chunkCount];
        std::partial_sum(next.begin(), next.end(), next.begin());
        std::copy_n(next.begin(), groupsHere, groups.first.begin() + firstGroup);
        for (const Entry& entry : entries) {
            groups.items[next[entry.group - firstGroup]++] = entry.item;
        }
    });
    return groups;
}

// The numbers themselves.
using GroupedNumbers = GroupedItems<int>;
inline GroupedNumbers GroupNumbers(std::span<const int> groupOf, int groupCount) {
    return GroupItems(groupOf, groupCount, [](int i) { return i; });
}
