#include "engine/geometry/node_loops.h"

#include <algorithm>
#include <cassert>
#include <cstdlib>
#include <tuple>
#include <utility>

namespace {

// As many edges leave each node as arrive there.
[[maybe_unused]] bool IsBalanced(const std::vector<NodeEdge>& edges) {
    std::vector<int> starts, ends;
    for (const NodeEdge& edge : edges) {
        starts.push_back(edge.from);
        ends.push_back(edge.to);
    }
    std::ranges::sort(starts);
    std::ranges::sort(ends);
    return starts == ends;
}

} // namespace

void CancelOpposites(std::vector<NodeEdge>& edges) {
    const auto key = [](const NodeEdge& edge) {
        return std::pair(std::min(edge.from, edge.to), std::max(edge.from, edge.to));
    };
    std::sort(edges.begin(), edges.end(), [&](const NodeEdge& a, const NodeEdge& b) {
        return std::tuple(key(a), a.from) < std::tuple(key(b), b.from);
    });
    size_t kept = 0;
    for (size_t begin = 0, end = 0; begin < edges.size(); begin = end) {
        int forward = 0; // surplus of those that run from the lower node to the higher one
        const auto [low, high] = key(edges[begin]);
        while (end < edges.size() && key(edges[end]) == std::pair(low, high)) {
            forward += edges[end].from == low ? 1 : -1;
            end++;
        }
        if (low == high) {
            continue;
        }
        for (int i = 0; i < std::abs(forward); i++) {
            edges[kept++] = forward > 0 ? NodeEdge{low, high} : NodeEdge{high, low};
        }
    }
    edges.resize(kept);
}

std::vector<NodeLoop> FollowLoops(std::vector<NodeEdge> edges) {
    assert(IsBalanced(edges));
    std::sort(edges.begin(), edges.end(), [](const NodeEdge& a, const NodeEdge& b) {
        return std::pair(a.from, a.to) < std::pair(b.from, b.to);
    });
    // A node is known by the first edge that leaves it.
    const auto firstEdgeFrom = [&](int node) {
        return std::lower_bound(edges.begin(), edges.end(), node,
                                [](const NodeEdge& e, int from) { return e.from < from; }) -
               edges.begin();
    };
    std::vector<size_t> usedFrom(edges.size()); // edges that are used up, by the first one
    constexpr int notOnWay = -1;
    std::vector<int> placeOnWay(edges.size(), notOnWay); // of a node, by its first edge

    std::vector<NodeLoop> loops;
    std::vector<size_t> way; // first edges
    for (size_t start = 0; start < edges.size(); start++) {
        size_t first = start;
        if (start > 0 && edges[start - 1].from == edges[start].from) {
            continue; // a node's edges are followed together
        }
        while (first < edges.size()) {
            if (placeOnWay[first] != notOnWay) {
                NodeLoop& loop = loops.emplace_back();
                const size_t loopStart = placeOnWay[first];
                for (size_t i = loopStart; i < way.size(); i++) {
                    loop.push_back(edges[way[i]].from);
                    placeOnWay[way[i]] = notOnWay;
                }
                way.resize(loopStart);
            }
            const size_t next = first + usedFrom[first];
            if (next == edges.size() || edges[next].from != edges[first].from) {
                break; // back at the start, and nothing more leaves it
            }
            placeOnWay[first] = static_cast<int>(way.size());
            way.push_back(first);
            usedFrom[first]++;
            first = firstEdgeFrom(edges[next].to);
        }
        for (const size_t node : way) {
            placeOnWay[node] = notOnWay;
        }
        way.clear();
    }
    return loops;
}
