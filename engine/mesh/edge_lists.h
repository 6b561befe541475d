#pragma once

// Edges of faces: outlines of face sets, and edges with the faces that share them.

#include <unordered_map>
#include <vector>

struct MeshEdge {
    int a = 0, b = 0; // vertices
    int flag = 0;     // a mark for callers
    bool removed = false;
    int nextFromSameVertex = -1; // the next entry with the same a
};

// A list of directed edges in the order they came. Toggling the three edges of every face of a set
// leaves the outline of the set: an edge that comes the opposite way removes the one that is there.
// Removed entries stay in place with their mark, so that positions hold; skip them in a walk.
struct EdgeToggleList {
    struct Chain {
        int first = -1, last = -1;
    };
    std::vector<MeshEdge> entries;
    std::vector<int> removed; // positions in the order of removal
    std::unordered_map<int, Chain> fromVertex;
    int count = 0; // entries that are not removed
};

// Empties the list and prepares it for this many edges.
void EdgeToggleListInit(EdgeToggleList& list, int expectedEdges = 0);

// Removes the first edge (b, a), else appends (a, b).
void EdgeToggle(EdgeToggleList& list, int a, int b);
void EdgeToggleListRemoveAt(EdgeToggleList& list, int position);
void EdgeToggleListPush(EdgeToggleList& list, int a, int b, int flag = 0);
void EdgeToggleListAddUnique(EdgeToggleList& list, int a, int b); // in either direction

// Positions of the first match; -1: none.
int EdgeToggleListFind(const EdgeToggleList& list, int a, int b);
int EdgeToggleListFindEither(const EdgeToggleList& list, int a, int b);
int EdgeToggleListFindOpen(const EdgeToggleList& list, int a); // starts at a, flag 0

// Edges with their faces: add each once, then find it from either side.
using EdgeTable = EdgeToggleList;
inline void EdgeTableAddUnique(EdgeTable& table, int a, int b) {
    EdgeToggleListAddUnique(table, a, b);
}
