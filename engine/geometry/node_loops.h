#pragma once

// Edges between numbered nodes that form closed ways.

#include <vector>

struct NodeEdge {
    int from, to;
};

// Edges that run the opposite way cancel out. Leaves the others sorted.
void CancelOpposites(std::vector<NodeEdge>& edges);

using NodeLoop = std::vector<int>;

// Chains edges, of which as many leave each node as arrive there, to loops that meet no node twice.
std::vector<NodeLoop> FollowLoops(std::vector<NodeEdge> edges);
