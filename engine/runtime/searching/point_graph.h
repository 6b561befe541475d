#pragma once

// Points joined by links, and the shortest way along them.

#include <vector>

#include "engine/math/vectors.h"

constexpr int maximumAstarPoints = 512;
constexpr int maximumAstarLinks = 512;

// It can be walked in both directions. One whose ends are no points of the graph leads nowhere.
struct AstarLink {
    int a = 0, b = 0;
};

struct AstarGraph {
    std::vector<Vec3> astarPoints;
    std::vector<AstarLink> astarLinks;
};

float AstarLinkLength(const AstarGraph& graph, const AstarLink& link);

// Of equally near ones the first; -1: none is within a million units.
int ClosestAstarPoint(const AstarGraph& graph, const Vec3& position);

// Cuts every link into steps of the shortest link's length divided by `parts`, with new points
// between them. False: that would be too many, and the graph stays as it is.
[[nodiscard]] bool SubdivideAstarLinks(AstarGraph& graph, double parts);

// The first point after the start on the shortest way to the goal, of at most 127 links. Of equally
// short ways it takes that whose first link comes first in the graph. -1: there is none, or the
// start is the goal.
int PathLinkSearch(const AstarGraph& graph, int start, int goal);
