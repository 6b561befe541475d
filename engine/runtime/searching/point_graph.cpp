#include "engine/runtime/searching/point_graph.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <numeric>
#include <queue>
#include <span>
#include <utility>

namespace {

constexpr float farthest = 1000000;

bool IsPoint(const AstarGraph& graph, int number) {
    return number >= 0 && number < static_cast<int>(graph.astarPoints.size());
}

bool IsWhole(const AstarGraph& graph, const AstarLink& link) {
    return IsPoint(graph, link.a) && IsPoint(graph, link.b);
}

struct Neighbour {
    int point = 0;
    double length = 0; // sums of floats are exact in it, and so equal ways are equal
};

// Those of point i stand from first[i] to first[i + 1], in the order of the links.
struct Neighbours {
    std::vector<int> first;
    std::vector<Neighbour> all;
};

std::span<const Neighbour> NeighboursOf(const Neighbours& neighbours, int point) {
    const auto first = neighbours.all.begin() + neighbours.first[point];
    return {first, neighbours.all.begin() + neighbours.first[point + 1]};
}

Neighbours FindNeighbours(const AstarGraph& graph) {
    const auto leads = [&](const AstarLink& link) {
        return IsWhole(graph, link) && link.a != link.b;
    };
    // They are counted two places further on, and placed from the one between: that way it ends up
    // where the next point's begin.
    Neighbours neighbours = {std::vector<int>(graph.astarPoints.size() + 2), {}};
    std::vector<int>& first = neighbours.first;
    for (const AstarLink& link : graph.astarLinks) {
        if (leads(link)) {
            first[link.a + 2]++;
            first[link.b + 2]++;
        }
    }
    std::partial_sum(first.begin(), first.end(), first.begin());
    neighbours.all.resize(static_cast<size_t>(first.back()));
    for (const AstarLink& link : graph.astarLinks) {
        if (leads(link)) {
            const double length = AstarLinkLength(graph, link);
            neighbours.all[first[link.a + 1]++] = {link.b, length};
            neighbours.all[first[link.b + 1]++] = {link.a, length};
        }
    }
    return neighbours;
}

// From a point to the goal. None comes back to the start.
struct Way {
    double length = std::numeric_limits<double>::infinity();
    int links = 0;
};

// Dijkstra's algorithm, from the goal to all points that are no further away than the start.
std::vector<Way> FindWays(const Neighbours& neighbours, int start, int goal) {
    using Reached = std::pair<double, int>; // a length and its point
    std::vector<Way> ways(neighbours.first.size() - 2);
    ways[goal].length = 0;
    std::priority_queue<Reached, std::vector<Reached>, std::greater<>> queue;
    queue.emplace(0, goal);
    while (!queue.empty() && queue.top().first <= ways[start].length) {
        const auto [length, point] = queue.top();
        queue.pop();
        if (point == start || length > ways[point].length) { // it was reached on a shorter way
            continue;
        }
        for (const Neighbour& neighbour : NeighboursOf(neighbours, point)) {
            Way& way = ways[neighbour.point];
            if (length + neighbour.length < way.length) {
                way = {length + neighbour.length, ways[point].links + 1};
                queue.emplace(way.length, neighbour.point);
            }
        }
    }
    return ways;
}

// The same for ways of at most so many links, with one more in each round (Bellman and Ford).
std::vector<Way> FindShortWays(const Neighbours& neighbours, int start, int goal, int mostLinks) {
    std::vector<Way> ways(neighbours.first.size() - 2);
    ways[goal].length = 0;
    std::vector<Way> longer = ways;
    for (int links = 1; links <= mostLinks; links++) {
        for (int point = 0; point < static_cast<int>(ways.size()); point++) {
            for (const Neighbour& neighbour : NeighboursOf(neighbours, point)) {
                const double length = ways[neighbour.point].length + neighbour.length;
                if (point != start && length < longer[point].length) {
                    longer[point] = {length, links};
                }
            }
        }
        ways = longer;
    }
    return ways;
}

// -1: there is none.
int FirstStep(const Neighbours& neighbours, const std::vector<Way>& ways, int start) {
    int next = -1;
    double best = farthest;
    for (const Neighbour& neighbour : NeighboursOf(neighbours, start)) {
        const double length = ways[neighbour.point].length + neighbour.length;
        if (length < best) {
            best = length;
            next = neighbour.point;
        }
    }
    return next;
}

} // namespace

float AstarLinkLength(const AstarGraph& graph, const AstarLink& link) {
    return IsWhole(graph, link) ? Vec3Length(graph.astarPoints[link.a] - graph.astarPoints[link.b])
                                : 0;
}

int ClosestAstarPoint(const AstarGraph& graph, const Vec3& position) {
    int closest = -1;
    float best = farthest;
    for (size_t i = 0; i < graph.astarPoints.size(); i++) {
        if (const float distance = Vec3Length(position - graph.astarPoints[i]); distance < best) {
            best = distance;
            closest = static_cast<int>(i);
        }
    }
    return closest;
}

bool SubdivideAstarLinks(AstarGraph& graph, double parts) {
    float shortest = farthest;
    for (const AstarLink& link : graph.astarLinks) {
        shortest = std::min(shortest, AstarLinkLength(graph, link));
    }
    if (!(shortest > 0)) {
        return true; // no step fits a link without length
    }
    constexpr double rounding = 1e-4; // a link of exactly so many steps gets them all
    AstarGraph divided = {graph.astarPoints, {}};
    for (const AstarLink& link : graph.astarLinks) {
        const double steps = AstarLinkLength(graph, link) * parts / shortest + rounding;
        if (steps > maximumAstarLinks) {
            return false;
        }
        int last = link.a;
        for (int i = 1; i < static_cast<int>(steps); i++) {
            const Vec3 &from = graph.astarPoints[link.a], &to = graph.astarPoints[link.b];
            const auto share = static_cast<float>(i) / static_cast<float>(static_cast<int>(steps));
            const int next = static_cast<int>(divided.astarPoints.size());
            divided.astarPoints.push_back(from + (to - from) * share);
            divided.astarLinks.push_back({last, next});
            last = next;
        }
        divided.astarLinks.push_back({last, link.b});
    }
    if (divided.astarPoints.size() > maximumAstarPoints ||
        divided.astarLinks.size() > maximumAstarLinks) {
        return false;
    }
    graph = std::move(divided);
    return true;
}

int PathLinkSearch(const AstarGraph& graph, int start, int goal) {
    if (!IsPoint(graph, start) || !IsPoint(graph, goal) || start == goal) {
        return -1;
    }
    constexpr int mostLinks = 127;
    const Neighbours neighbours = FindNeighbours(graph);
    std::vector<Way> ways = FindWays(neighbours, start, goal);
    int next = FirstStep(neighbours, ways, start);
    if (next >= 0 && ways[next].links >= mostLinks) {
        ways = FindShortWays(neighbours, start, goal, mostLinks - 1);
        next = FirstStep(neighbours, ways, start);
    }
    return next;
}
