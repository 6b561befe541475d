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

int FirstStep(const Object3D& object, const std::vector<int>& next, int vertex, LoopStart start) {
    const auto rise = [&](int other) {
        Vec3 way = WayBetween(object, vertex, other);
        Vec3Normalize(way);
        return start == LoopStart::Flat ? std::abs(way.y) : -std::abs(way.y);
    };
    return next.empty() ? -1 : *std::ranges::min_element(next, {}, rise);
}

// The side to which the row would bend next: it stays nearly the same along a loop.
Vec3 BendingNormal(const Object3D& object, const EdgeGraph& graph, int from, int to) {
    Vec3 side = Cross(graph.normals[from], WayBetween(object, from, to));
    Vec3Normalize(side);
    return side;
}

} // namespace

bool SelectEdgeLoop(Object3D& object, int vertex, LoopStart start) {
    assert(IsSoundMesh(object));
    constexpr float leastCosine = 0.9f;
    const EdgeGraph graph = MakeEdgeGraph(object);
    const int first = graph.placeOf[vertex];
    int before = first, last = FirstStep(object, graph.next[first], first, start);
    std::vector<char> isPassed(object.vertices.size());
    int length = 1;
    while (last >= 0 && last != first) {
        isPassed[last] = 1;
        length++;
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
    if (last != first || length < 3) {
        return false;
    }
    isPassed[first] = 1;
    for (int i = 0; i < VertexCount(object); i++) {
        object.vertices[i].keyFlag =
            isPassed[graph.placeOf[i]] != 0 ? 1 : object.vertices[i].keyFlag;
    }
    object.changed = true;
    return true;
}
