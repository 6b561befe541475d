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

// 1: the loop's plane is level; 0: it is upright.
float LevelOfLoop(const Object3D& object, const std::vector<int>& loop) {
    Vec3 normal;
    for (size_t i = 2; i < loop.size(); i++) {
        normal +=
            Cross(WayBetween(object, loop[0], loop[i - 1]), WayBetween(object, loop[0], loop[i]));
    }
    Vec3Normalize(normal);
    return std::abs(normal.y);
}

} // namespace

bool SelectEdgeLoop(Object3D& object, int vertex, LoopPlane plane) {
    assert(IsSoundMesh(object));
    constexpr float sameFit = 0.01f; // then the longer loop is taken
    constexpr float leastUpright = 0.3f;
    const EdgeGraph graph = MakeEdgeGraph(object);
    const int first = graph.placeOf[vertex];
    std::vector<int> seconds = graph.next[first];
    std::ranges::sort(seconds);
    seconds.erase(std::unique(seconds.begin(), seconds.end()), seconds.end());
    std::vector<int> best;
    float bestFit = plane == LoopPlane::Level ? 0 : leastUpright;
    for (const int second : seconds) {
        std::vector<int> loop = TraceEdgeLoop(object, graph, first, second);
        if (loop.empty()) {
            continue;
        }
        const float level = LevelOfLoop(object, loop);
        const float fit = plane == LoopPlane::Level ? level : 1 - level;
        if (fit > bestFit + sameFit || (fit > bestFit - sameFit && loop.size() > best.size())) {
            best = std::move(loop);
            bestFit = fit;
        }
    }
    if (best.empty()) {
        return false;
    }
    std::vector<char> isPassed(object.vertices.size());
    for (const int place : best) {
        isPassed[place] = 1;
    }
    for (int i = 0; i < VertexCount(object); i++) {
        object.vertices[i].keyFlag =
            isPassed[graph.placeOf[i]] != 0 ? 1 : object.vertices[i].keyFlag;
    }
    object.changed = true;
    return true;
}
