#include "engine/geometry/boundary_loops.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <unordered_map>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_swap.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"

namespace {

struct OpenEdge {
    int from = 0, to = 0; // vertices
    bool used = false;
};

// Which edges start or end at the place of a vertex.
using EdgesAtPlace = std::unordered_map<int, std::vector<int>>;

std::vector<OpenEdge> FindOpenEdges(const Object3D& object, const std::vector<int>& places) {
    std::vector<OpenEdge> edges;
    for (const ObjectFace& face : object.faces) {
        for (int i = 0; i < 3; i++) {
            int from = Corner(face, (i + 1) % 3), to = Corner(face, i);
            if (face.neighbour[i] >= 0 || object.vertices[from].keyFlag == 0 ||
                object.vertices[to].keyFlag == 0 || places[from] == places[to]) {
                continue;
            }
            if (object.status == 0) {
                std::swap(from, to);
            }
            edges.push_back({from, to});
        }
    }
    return edges;
}

// Where loops touch, an edge that leads on in the same direction goes first. -1: none.
int FindNextEdge(const std::vector<OpenEdge>& edges, const std::vector<int>& candidates, int place,
                 const std::vector<int>& places) {
    int reversed = -1;
    for (const int i : candidates) {
        if (edges[i].used) {
            continue;
        }
        if (places[edges[i].from] == place) {
            return i;
        }
        reversed = reversed < 0 ? i : reversed;
    }
    return reversed;
}

// The vertices along the loop that begins with this edge; empty: it doesn't close.
std::vector<int> WalkLoop(std::vector<OpenEdge>& edges, int firstEdge,
                          const EdgesAtPlace& edgesAtPlace, const std::vector<int>& places) {
    const int start = places[edges[firstEdge].from];
    std::vector<int> loop;
    int place = start;
    do {
        const int next =
            loop.empty() ? firstEdge : FindNextEdge(edges, edgesAtPlace.at(place), place, places);
        if (next < 0) {
            return {};
        }
        OpenEdge& edge = edges[next];
        edge.used = true;
        const bool isForward = places[edge.from] == place;
        loop.push_back(isForward ? edge.from : edge.to);
        place = places[isForward ? edge.to : edge.from];
    } while (place != start);
    return loop;
}

} // namespace

std::vector<BoundaryLoop> FindBoundaryLoops(const Object3D& source, size_t most) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(source);
    Object3D& object = *copy;
    if (!EnsureObjectLoaded(object)) {
        return {};
    }
    TransformObjectVertices(object);
    BuildFaceNeighboursWelded(object);
    WeldRules rules;
    rules.distanceSquared = TINY_EPSILON;
    const std::vector<int> places = FindWeldTargets(object, rules);

    std::vector<OpenEdge> edges = FindOpenEdges(object, places);
    EdgesAtPlace edgesAtPlace;
    std::unordered_map<int, Vec3> normals; // of the border's places
    for (int i = 0; i < static_cast<int>(edges.size()); i++) {
        for (const int vertex : {edges[i].from, edges[i].to}) {
            edgesAtPlace[places[vertex]].push_back(i);
            normals[places[vertex]] = {};
        }
    }
    for (int i = 0; i < VertexCount(object); i++) {
        const auto normal = normals.find(places[i]);
        if (normal != normals.end() && object.vertices[i].keyFlag != 0) {
            normal->second += object.vertices[i].calcNormal;
        }
    }

    std::vector<BoundaryLoop> loops;
    for (int i = 0; i < static_cast<int>(edges.size()) && loops.size() < most; i++) {
        if (edges[i].used) {
            continue;
        }
        const std::vector<int> vertices = WalkLoop(edges, i, edgesAtPlace, places);
        if (vertices.empty()) {
            return loops.size() < 2 ? std::vector<BoundaryLoop>() : loops;
        }
        if (vertices.size() < 3) {
            continue; // a crack that is too narrow to count
        }
        BoundaryLoop& loop = loops.emplace_back();
        for (const int vertex : vertices) {
            loop.points.push_back(object.vertices[vertex].calcPosition);
            Vec3 normal = normals[places[vertex]];
            Vec3Normalize(normal);
            loop.normals.push_back(object.status == 0 ? normal : -normal);
        }
    }
    return loops;
}

Vec3 LoopCentroid(const BoundaryLoop& loop) {
    Vec3 sum;
    for (const Vec3& point : loop.points) {
        sum += point;
    }
    return loop.points.empty() ? sum : sum * (1 / static_cast<float>(loop.points.size()));
}

std::vector<char> FindOpenVertices(Object3D& object) {
    assert(IsSoundMesh(object));
    BuildFaceNeighboursWelded(object);
    std::vector<char> isOpen(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            if (face.neighbour[edge] < 0) {
                isOpen[Corner(face, edge)] = isOpen[Corner(face, (edge + 1) % 3)] = 1;
            }
        }
    }
    return isOpen;
}

bool HasOuterBorder(const Object3D& object) {
    constexpr float leastPart = 0.5f; // slopes may hang over the border
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    EnsureObjectLoaded(*copy);
    BuildFaceNeighboursAlongSurface(*copy, true);
    const std::vector<int> places = FindVertexPlaces(*copy);
    const auto placesOf = [&](const ObjectFace& face) {
        std::array corners = {places[face.n0], places[face.n1], places[face.n2]};
        std::ranges::sort(corners);
        return corners;
    };
    Object3D border;
    for (const ObjectFace& face : copy->faces) {
        for (int edge = 0; edge < 3; edge++) {
            const int next = face.neighbour[edge];
            if (next < 0 || placesOf(copy->faces[next]) == placesOf(face)) { // its own back side
                border.vertices.push_back(copy->vertices[Corner(face, edge)]);
                border.vertices.push_back(copy->vertices[Corner(face, (edge + 1) % 3)]);
            }
        }
    }
    return ShowsFacesAlongAxis(*copy, 1) && !border.vertices.empty() &&
           std::ranges::all_of(std::array{0, 2}, [&](int axis) {
               return ObjectExtentAlongAxis(border, axis) >=
                      leastPart * ObjectExtentAlongAxis(*copy, axis);
           });
}
