#include "engine/runtime/searching/point_graph.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <queue>
#include <utility>

namespace {

constexpr float farthest = 1000000;

bool IsPoint(const AstarGraph& graph, int number) {
    return number >= 0 && number < static_cast<int>(graph.astarPoints.size());
}

bool IsWhole(const AstarGraph& graph, const AstarLink& link) {
    return IsPoint(graph, link.a) && IsPoint(graph, link.b);
}

// A link as one of its ends sees it.
struct Step {
    int to = -1;
    int next = -1;     // of the same point; -1: there is none
    double length = 0; // sums of floats are exact in it, and so equal ways are equal
};

// Each point's steps hang together in the order of the links.
struct StepLists {
    std::vector<int> first; // by point; -1: it has none
    std::vector<Step> steps;
};

StepLists FindSteps(const AstarGraph& graph) {
    const std::vector<AstarLink>& links = graph.astarLinks;
    StepLists lists = {std::vector<int>(graph.astarPoints.size(), -1),
                       std::vector<Step>(2 * links.size())};
    for (int i = static_cast<int>(links.size()) - 1; i >= 0; i--) {
        const auto [a, b] = links[i];
        if (IsWhole(graph, links[i]) && a != b) {
            const double length = AstarLinkLength(graph, links[i]);
            lists.steps[2 * i] = {b, std::exchange(lists.first[a], 2 * i), length};
            lists.steps[2 * i + 1] = {a, std::exchange(lists.first[b], 2 * i + 1), length};
        }
    }
    return lists;
}

// From a point to the goal. None comes back to the start.
struct Way {
    double length = std::numeric_limits<double>::infinity();
    int links = 0;
};

// Dijkstra's algorithm, from the goal to all points that are no further away than the start.
std::vector<Way> FindWays(const StepLists& lists, int start, int goal) {
    using Reached = std::pair<double, int>; // a length and its point
    std::vector<Way> ways(lists.first.size());
    ways[goal].length = 0;
    std::priority_queue<Reached, std::vector<Reached>, std::greater<>> queue;
    queue.emplace(0, goal);
    while (!queue.empty() && queue.top().first <= ways[start].length) {
        const auto [length, point] = queue.top();
        queue.pop();
        if (point == start || length > ways[point].length) { // it was reached on a shorter way
            continue;
        }
        for (int i = lists.first[point]; i >= 0; i = lists.steps[i].next) {
            const Step& step = lists.steps[i];
            Way& way = ways[step.to];
            if (length + step.length < way.length) {
                way = {length + step.length, ways[point].links + 1};
                queue.emplace(way.length, step.to);
            }
        }
    }
    return ways;
}

// The same for ways of at most so many links, with one more in each round (Bellman and Ford).
std::vector<Way> FindShortWays(const StepLists& lists, int start, int goal, int mostLinks) {
    std::vector<Way> ways(lists.first.size());
    ways[goal].length = 0;
    std::vector<Way> longer = ways;
    for (int links = 1; links <= mostLinks; links++) {
        for (int point = 0; point < static_cast<int>(ways.size()); point++) {
            for (int i = lists.first[point]; i >= 0; i = lists.steps[i].next) {
                const double length = ways[lists.steps[i].to].length + lists.steps[i].length;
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
int FirstStep(const StepLists& lists, const std::vector<Way>& ways, int start) {
    int next = -1;
    double best = farthest;
    for (int i = lists.first[start]; i >= 0; i = lists.steps[i].next) {
        const double length = ways[lists.steps[i].to].length + lists.steps[i].length;
        if (length < best) {
            best = length;
            next = lists.steps[i].to;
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
    const StepLists lists = FindSteps(graph);
    std::vector<Way> ways = FindWays(lists, start, goal);
    int next = FirstStep(lists, ways, start);
    if (next >= 0 && ways[next].links >= mostLinks) {
        ways = FindShortWays(lists, start, goal, mostLinks - 1);
        next = FirstStep(lists, ways, start);
    }
    return next;
}
