#include "engine/modeller/selecting/edge_loops.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/weld.h"

namespace {

// The object's edges between places: vertices at one place count as the first of them.
struct EdgeGraph {
    std::vector<int> placeOf;
    std::vector<std::vector<int>> next;
    std::vector<Vec3> normals;
};

EdgeGraph MakeEdgeGraph(const Object3D& object) {
    constexpr float partOfRadius = 1e-4f; // in small objects
    EdgeGraph graph;
    WeldRules rules;
    const float distance = std::min(std::sqrt(TINY_EPSILON), ObjectRadius(object) * partOfRadius);
    rules.distanceSquared = distance * distance;
    graph.placeOf = FindWeldTargets(object, rules);
    graph.next.resize(object.vertices.size());
    graph.normals.resize(object.vertices.size());
    for (int i = 0; i < VertexCount(object); i++) {
        graph.normals[graph.placeOf[i]] += object.vertices[i].calcNormal;
    }
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            const int a = graph.placeOf[Corner(face, edge)];
            const int b = graph.placeOf[Corner(face, (edge + 1) % 3)];
            if (a != b) {
                graph.next[a].push_back(b);
                graph.next[b].push_back(a);
            }
        }
    }
    return graph;
}

Vec3 WayBetween(const Object3D& object, int from, int to) {
    return object.vertices[to].calcPosition - object.vertices[from].calcPosition;
}

// Where the loop may go first. On a rim the edges of the flat end are as flat as its own.
std::vector<int> FirstSteps(const Object3D& object, const std::vector<int>& next, int vertex,
                            LoopStart start) {
    constexpr float sameRise = 0.01f;
    const auto rise = [&](int other) {
        Vec3 way = WayBetween(object, vertex, other);
        Vec3Normalize(way);
        return start == LoopStart::Flat ? std::abs(way.y) : -std::abs(way.y);
    };
    std::vector<int> steps = next;
    std::ranges::sort(steps);
    steps.erase(std::unique(steps.begin(), steps.end()), steps.end());
    if (!steps.empty()) {
        const float least = rise(*std::ranges::min_element(steps, {}, rise));
        std::erase_if(steps, [&](int other) { return rise(other) > least + sameRise; });
    }
    return steps;
}

// The side to which the row would bend next: it stays nearly the same along a loop.
Vec3 BendingNormal(const Object3D& object, const EdgeGraph& graph, int from, int to) {
    Vec3 side = Cross(graph.normals[from], WayBetween(object, from, to));
    Vec3Normalize(side);
    return side;
}

// The places on the way back to the first one. Empty: it doesn't lead there.
std::vector<int> TraceEdgeLoop(const Object3D& object, const EdgeGraph& graph, int first,
                               int second) {
    constexpr float leastCosine = 0.9f;
    std::vector<char> isPassed(object.vertices.size());
    std::vector<int> loop = {first};
    int before = first, last = second;
    while (last >= 0 && last != first) {
        isPassed[last] = 1;
        loop.push_back(last);
        const Vec3 side = BendingNormal(object, graph, before, last);
        int best = -1;
        float bestCosine = leastCosine;
        for (const int next : graph.next[last]) {
            const float cosine = Vec3Dot(side, BendingNormal(object, graph, last, next));
            if (next != before && isPassed[next] == 0 && cosine > bestCosine) {
                best = next;
                bestCosine = cosine;
            }
        }
        before = last;
        last = best;
    }
    return last == first && loop.size() > 2 ? loop : std::vector<int>();
}

} // namespace

bool SelectEdgeLoop(Object3D& object, int vertex, LoopStart start) {
    assert(IsSoundMesh(object));
    const EdgeGraph graph = MakeEdgeGraph(object);
    const int first = graph.placeOf[vertex];
    std::vector<int> longest;
    for (const int second : FirstSteps(object, graph.next[first], first, start)) {
        std::vector<int> loop = TraceEdgeLoop(object, graph, first, second);
        if (loop.size() > longest.size()) {
            longest = std::move(loop);
        }
    }
    if (longest.empty()) {
        return false;
    }
    std::vector<char> isPassed(object.vertices.size());
    for (const int place : longest) {
        isPassed[place] = 1;
    }
    for (int i = 0; i < VertexCount(object); i++) {
        object.vertices[i].keyFlag =
            isPassed[graph.placeOf[i]] != 0 ? 1 : object.vertices[i].keyFlag;
    }
    object.changed = true;
    return true;
}
