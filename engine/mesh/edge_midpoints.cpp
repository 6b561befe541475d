#include "engine/mesh/edge_midpoints.h"

#include <algorithm>

#include "engine/mesh/packed_mesh.h"

void AddEdgeMidpoint(EdgeMidpointTable& table, int a, int b) {
    table.registered.push_back({a, b});
}

void FinishEdgeMidpointTable(EdgeMidpointTable& table) {
    const std::vector<EdgeMidpointTable::Edge>& edges = table.registered;
    const int edgeCount = static_cast<int>(edges.size());
    std::vector<int> lowEnds(edgeCount);
    ParallelFor(edgeCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            lowEnds[i] = edges[i].low;
        }
    });
    const ItemGroups byLowEnd = GroupItems(lowEnds, table.vertexCount);

    // Every edge points to the place where it first came.
    std::vector<char> timesSeen(edgeCount); // at the first place: 1, or 2 for more; else 0
    table.entries.resize(edgeCount);
    ParallelFor(table.vertexCount, parallelGrain, [&](int beginVertex, int endVertex) {
        for (int vertex = beginVertex; vertex < endVertex; vertex++) {
            const auto begin = table.entries.begin() + byLowEnd.first[vertex];
            auto end = begin;
            for (const int i : byLowEnd[vertex]) {
                *end++ = {edges[i].high, i};
            }
            std::sort(begin, end, [](const auto& a, const auto& b) {
                return a.high != b.high ? a.high < b.high : a.midpoint < b.midpoint;
            });
            for (auto entry = begin; entry != end; ++entry) {
                if (entry != begin && entry[-1].high == entry->high) {
                    entry->midpoint = entry[-1].midpoint;
                    timesSeen[entry->midpoint] = 2;
                } else {
                    timesSeen[entry->midpoint] = 1;
                }
            }
        }
    });

    const std::vector<int> firstPlaces =
        SelectNumbers(edgeCount, [&](int i) { return timesSeen[i] != 0; });
    const int midpointCount = static_cast<int>(firstPlaces.size());
    table.lowEnd.resize(midpointCount);
    table.highEnd.resize(midpointCount);
    table.shared.resize(midpointCount);
    std::vector<int>& midpointAt = lowEnds; // by first place
    ParallelFor(midpointCount, parallelGrain, [&](int begin, int end) {
        for (int k = begin; k < end; k++) {
            const int place = firstPlaces[k];
            table.lowEnd[k] = edges[place].low;
            table.highEnd[k] = edges[place].high;
            table.shared[k] = timesSeen[place] > 1 ? 1 : 0;
            midpointAt[place] = k;
        }
    });
    ParallelFor(edgeCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            table.entries[i].midpoint = midpointAt[table.entries[i].midpoint];
        }
    });
    table.firstFrom.assign(byLowEnd.first.begin(), byLowEnd.first.end());
}

int FindEdgeMidpoint(const EdgeMidpointTable& table, int a, int b) {
    const auto end = table.entries.begin() + table.firstFrom[a + 1];
    const auto entry =
        std::lower_bound(table.entries.begin() + table.firstFrom[a], end, b,
                         [](const auto& entry, int high) { return entry.high < high; });
    return entry != end && entry->high == b ? entry->midpoint : -1;
}
