#include "engine/mesh/edge_midpoints.h"

#include <algorithm>
#include <cassert>

void AddEdgeMidpoint(EdgeMidpointTable& table, int a, int b) {
    assert(a >= 0 && a <= b && b < table.vertexCount);
    assert(table.entries.first.empty()); // not finished yet
    table.registeredLow.push_back(a);
    table.registeredHigh.push_back(b);
}

void FinishEdgeMidpointTable(EdgeMidpointTable& table) {
    // At first entries hold the place where their edge first came in place of its midpoint.
    const int placeCount = static_cast<int>(table.registeredLow.size());
    table.entries = GroupItems(table.registeredLow, table.vertexCount, [&](int place) {
        return EdgeMidpointTable::Entry{table.registeredHigh[place], place};
    });
    std::vector<char> timesSeen(placeCount); // at first places: 1, or 2 for more; else 0
    ParallelFor(table.vertexCount, parallelGrain, [&](int beginVertex, int endVertex) {
        for (int vertex = beginVertex; vertex < endVertex; vertex++) {
            const auto begin = table.entries.items.begin() + table.entries.first[vertex];
            const auto end = table.entries.items.begin() + table.entries.first[vertex + 1];
            std::sort(begin, end, [](const auto& a, const auto& b) {
                return a.high != b.high ? a.high < b.high : a.midpoint < b.midpoint;
            });
            for (auto entry = begin; entry != end; ++entry) {
                const bool isRepeated = entry != begin && entry[-1].high == entry->high;
                if (isRepeated) {
                    entry->midpoint = entry[-1].midpoint;
                }
                timesSeen[entry->midpoint] = isRepeated ? 2 : 1;
            }
        }
    });

    const std::vector<int> firstPlaces =
        SelectNumbers(placeCount, [&](int place) { return timesSeen[place] != 0; });
    const int midpointCount = static_cast<int>(firstPlaces.size());
    table.lowEnd.resize(midpointCount);
    table.highEnd.resize(midpointCount);
    table.shared.resize(midpointCount);
    PackedArray<int> midpointAt(placeCount);
    ParallelFor(midpointCount, parallelGrain, [&](int begin, int end) {
        for (int k = begin; k < end; k++) {
            const int place = firstPlaces[k];
            table.lowEnd[k] = table.registeredLow[place];
            table.highEnd[k] = table.registeredHigh[place];
            table.shared[k] = timesSeen[place] > 1 ? 1 : 0;
            midpointAt[place] = k;
        }
    });
    ParallelFor(placeCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            table.entries.items[i].midpoint = midpointAt[table.entries.items[i].midpoint];
        }
    });
}

int FindEdgeMidpoint(const EdgeMidpointTable& table, int a, int b) {
    assert(a <= b && table.entries.GroupCount() == table.vertexCount);
    const auto edges = table.entries[a];
    const auto entry = std::lower_bound(
        edges.begin(), edges.end(), b, [](const auto& edge, int high) { return edge.high < high; });
    return entry != edges.end() && entry->high == b ? entry->midpoint : -1;
}
