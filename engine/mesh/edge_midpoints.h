#pragma once

// New vertices in the middle of edges, one for each edge however many faces share it. Register the
// edges, finish the table, then look the midpoints up. Ends are given lower vertex first.

#include <vector>

#include "engine/mesh/item_groups.h"

struct EdgeMidpointTable {
    int vertexCount = 0;                            // of the mesh
    std::vector<int> registeredLow, registeredHigh; // edges as they came

    // The ends of each midpoint's edge, in the order in which the edges first came.
    PackedArray<int> lowEnd, highEnd;
    PackedArray<char> shared; // 1: the edge came more than once

    // For each registered edge its midpoint: by the lower end, and there sorted by the higher one.
    struct Entry {
        int high;
        int midpoint;
    };
    GroupedItems<Entry> entries;
};

inline int MidpointCount(const EdgeMidpointTable& table) {
    return static_cast<int>(table.lowEnd.size());
}

void AddEdgeMidpoint(EdgeMidpointTable& table, int a, int b);
void FinishEdgeMidpointTable(EdgeMidpointTable& table);
int FindEdgeMidpoint(const EdgeMidpointTable& table, int a, int b); // -1: not registered
