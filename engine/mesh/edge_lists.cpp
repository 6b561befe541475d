#include "engine/mesh/edge_lists.h"

#include <algorithm>

namespace {

// First entry from a that is removed or not, as asked, and that the test takes; -1: none.
template <typename Test>
int FindFrom(const EdgeToggleList& list, int a, bool removed, Test takes) {
    const auto chain = list.fromVertex.find(a);
    if (chain == list.fromVertex.end()) {
        return -1;
    }
    for (int i = chain->second.first; i >= 0; i = list.entries[i].nextFromSameVertex) {
        if (list.entries[i].removed == removed && takes(list.entries[i])) {
            return i;
        }
    }
    return -1;
}

int FindDirected(const EdgeToggleList& list, int a, int b, bool removed) {
    return FindFrom(list, a, removed, [b](const MeshEdge& edge) { return edge.b == b; });
}

int FindEither(const EdgeToggleList& list, int a, int b, bool removed) {
    const int forward = FindDirected(list, a, b, removed);
    const int backward = FindDirected(list, b, a, removed);
    return forward < 0 || backward < 0 ? std::max(forward, backward) : std::min(forward, backward);
}

// One number for an edge in either direction.
uint64_t EdgeKey(int a, int b) {
    return static_cast<uint64_t>(static_cast<uint32_t>(std::min(a, b))) << 32 |
           static_cast<uint32_t>(std::max(a, b));
}

// Takes an entry out of the chain of its first vertex.
void Unlink(EdgeToggleList& list, int position) {
    EdgeToggleList::Chain& chain = list.fromVertex[list.entries[position].a];
    const int next = list.entries[position].nextFromSameVertex;
    int before = -1;
    if (chain.first == position) {
        chain.first = next;
    } else {
        before = chain.first;
        while (list.entries[before].nextFromSameVertex != position) {
            before = list.entries[before].nextFromSameVertex;
        }
        list.entries[before].nextFromSameVertex = next;
    }
    if (chain.last == position) {
        chain.last = before;
    }
}

// Puts an entry into the chain of its first vertex, where positions increase.
void Link(EdgeToggleList& list, int position) {
    EdgeToggleList::Chain& chain = list.fromVertex[list.entries[position].a];
    int before = chain.last;
    if (before > position) {
        before = -1;
        for (int i = chain.first; i < position; i = list.entries[i].nextFromSameVertex) {
            before = i;
        }
    }
    int& link = before < 0 ? chain.first : list.entries[before].nextFromSameVertex;
    list.entries[position].nextFromSameVertex = link;
    link = position;
    if (chain.last < position) {
        chain.last = position;
    }
}

} // namespace

void EdgeToggleListInit(EdgeToggleList& list, int expectedEdges) {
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

void EdgeToggleSwapRemove(EdgeToggleList& list, int a, int b) {
    const int reversed = EdgeToggleListFind(list, b, a);
    if (reversed >= 0) {
        EdgeToggleListSwapRemoveAt(list, reversed);
    } else {
        EdgeToggleListPush(list, a, b);
    }
}

void EdgeToggleOnce(EdgeToggleList& list, int a, int b) {
    const int reversed = EdgeToggleListFind(list, b, a);
    if (reversed >= 0) {
        EdgeToggleListSwapRemoveAt(list, reversed);
    } else if (!list.swappedOut.contains(EdgeKey(a, b)) && FindEither(list, a, b, true) < 0) {
        EdgeToggleListPush(list, a, b);
    }
}

void EdgeToggleListRemoveAt(EdgeToggleList& list, int position) {
    list.entries[position].removed = true;
    list.removed.push_back(position);
    list.count--;
}

void EdgeToggleListSwapRemoveAt(EdgeToggleList& list, int position) {
    list.swappedOut.insert(EdgeKey(list.entries[position].a, list.entries[position].b));
    list.count--;
    Unlink(list, position);
    const int last = static_cast<int>(list.entries.size()) - 1;
    if (position != last) {
        Unlink(list, last);
        list.entries[position] = list.entries[last];
        Link(list, position);
    }
    list.entries.pop_back();
}

void EdgeToggleListPush(EdgeToggleList& list, int a, int b, int flag) {
    list.entries.push_back({.a = a, .b = b, .flag = flag});
    Link(list, static_cast<int>(list.entries.size()) - 1);
    list.count++;
}

void EdgeToggleListAddUnlessReversed(EdgeToggleList& list, int a, int b) {
    if (EdgeToggleListFind(list, b, a) < 0) {
        EdgeToggleListPush(list, a, b);
    }
}

void EdgeToggleListAddUnique(EdgeToggleList& list, int a, int b) {
    if (EdgeToggleListFindEither(list, a, b) < 0) {
        EdgeToggleListPush(list, a, b);
    }
}

int EdgeToggleListFind(const EdgeToggleList& list, int a, int b) {
    return FindDirected(list, a, b, false);
}

int EdgeToggleListFindEither(const EdgeToggleList& list, int a, int b) {
    return FindEither(list, a, b, false);
}

int EdgeToggleListFindOpen(const EdgeToggleList& list, int a) {
    return FindFrom(list, a, false, [](const MeshEdge& edge) { return edge.flag == 0; });
}
