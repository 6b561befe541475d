#include "engine/runtime/searching/point_graph.h"

#include <algorithm>
#include <limits>

namespace {

constexpr float farthest = 1000000;

bool IsPoint(const AstarGraph& graph, int number) {
    return number >= 0 && number < static_cast<int>(graph.astarPoints.size());
}

bool IsWhole(const AstarGraph& graph, const AstarLink& link) {
    return IsPoint(graph, link.a) && IsPoint(graph, link.b);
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
    struct Step {
        int from, to;
        double length; // sums of floats are exact in it, and so equal ways are equal
    };
    std::vector<Step> steps, firstSteps;
    for (const AstarLink& link : graph.astarLinks) {
        if (!IsWhole(graph, link) || link.a == link.b) {
            continue;
        }
        const double length = AstarLinkLength(graph, link);
        for (const auto [from, to] : {std::pair{link.a, link.b}, std::pair{link.b, link.a}}) {
            if (to != start) { // no way comes back to its start
                (from == start ? firstSteps : steps).push_back({from, to, length});
            }
        }
    }

    // What is left to the goal with one link more in each round.
    constexpr int mostLinks = 127;
    constexpr double unreached = std::numeric_limits<double>::infinity();
    std::vector<double> left(graph.astarPoints.size(), unreached);
    left[goal] = 0;
    std::vector<double> longer = left;
    for (int links = 1; links < mostLinks; links++) {
        bool changed = false;
        for (const Step& step : steps) {
            if (const double way = left[step.to] + step.length; way < longer[step.from]) {
                longer[step.from] = way;
                changed = true;
            }
        }
        if (!changed) {
            break;
        }
        left = longer;
    }

    int next = -1;
    double best = farthest;
    for (const Step& step : firstSteps) {
        if (const double way = step.length + left[step.to]; way < best) {
            best = way;
            next = step.to;
        }
    }
    return next;
}
