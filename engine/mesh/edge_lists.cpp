#include "engine/mesh/edge_lists.h"

#include <algorithm>
#include <cassert>

namespace {

// First entry from a that the test takes; -1: none.
template <typename Test>
int FindFrom(const EdgeToggleList& list, int a, Test takes) {
    const auto chain = list.fromVertex.find(a);
    if (chain == list.fromVertex.end()) {
        return -1;
    }
    for (int i = chain->second.first; i >= 0; i = list.entries[i].nextFromSameVertex) {
        if (!list.entries[i].removed && takes(list.entries[i])) {
            return i;
        }
    }
    return -1;
}

} // namespace

void EdgeToggleListInit(EdgeToggleList& list, int expectedEdges) {
    assert(expectedEdges >= 0);
    list = EdgeToggleList();
    list.entries.reserve(expectedEdges);
    list.fromVertex.reserve(expectedEdges / 2);
}

void EdgeToggle(EdgeToggleList& list, int a, int b) {
    const int reversed = EdgeToggleListFind(list, b, a);
    if (reversed >= 0) {
        EdgeToggleListRemoveAt(list, reversed);
    } else {
        EdgeToggleListPush(list, a, b);
    }
}

void EdgeToggleListRemoveAt(EdgeToggleList& list, int position) {
    assert(!list.entries[position].removed); // or `count` would be too low
    list.entries[position].removed = true;
    list.removed.push_back(position);
    list.count--;
}

void EdgeToggleListPush(EdgeToggleList& list, int a, int b, int flag) {
    assert(a >= 0 && b >= 0);
    const int position = static_cast<int>(list.entries.size());
    list.entries.push_back({.a = a, .b = b, .flag = flag});
    EdgeToggleList::Chain& chain = list.fromVertex[a];
    (chain.last < 0 ? chain.first : list.entries[chain.last].nextFromSameVertex) = position;
    chain.last = position;
    list.count++;
}

void EdgeToggleListAddUnique(EdgeToggleList& list, int a, int b) {
    if (EdgeToggleListFindEither(list, a, b) < 0) {
        EdgeToggleListPush(list, a, b);
    }
}

int EdgeToggleListFind(const EdgeToggleList& list, int a, int b) {
    return FindFrom(list, a, [b](const MeshEdge& edge) { return edge.b == b; });
}

int EdgeToggleListFindEither(const EdgeToggleList& list, int a, int b) {
    const int forward = EdgeToggleListFind(list, a, b);
    const int backward = EdgeToggleListFind(list, b, a);
    return forward < 0 || backward < 0 ? std::max(forward, backward) : std::min(forward, backward);
}

int EdgeToggleListFindOpen(const EdgeToggleList& list, int a) {
    return FindFrom(list, a, [](const MeshEdge& edge) { return edge.flag == 0; });
}
