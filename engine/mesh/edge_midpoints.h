#pragma once

// New vertices in the middle of edges, one for each edge however many faces share it. Register the
// edges, finish the table, then look the midpoints up. Ends are given lower vertex first.

#include <vector>

struct EdgeMidpointTable {
    explicit EdgeMidpointTable(int vertexCount) : vertexCount(vertexCount) {}

    int vertexCount;
    struct Edge {
        int low, high;
    };
    std::vector<Edge> registered;

    // The midpoints, in the order in which their edges first came.
    std::vector<int> lowEnd, highEnd;
    std::vector<char> shared; // 1: the edge came more than once

    // For each registered edge its midpoint, sorted by both ends. Those from vertex v stand from
    // firstFrom[v] to firstFrom[v + 1].
    struct Entry {
        int high;
        int midpoint;
    };
    std::vector<Entry> entries;
    std::vector<int> firstFrom;
};

inline int MidpointCount(const EdgeMidpointTable& table) {
    return static_cast<int>(table.lowEnd.size());
}

void AddEdgeMidpoint(EdgeMidpointTable& table, int a, int b);
void FinishEdgeMidpointTable(EdgeMidpointTable& table);
int FindEdgeMidpoint(const EdgeMidpointTable& table, int a, int b); // -1: not registered
