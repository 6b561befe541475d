#include "engine/modeller/modelling/extrusion.h"

#include <algorithm>
#include <cassert>
#include <cstdint>
#include <numeric>
#include <unordered_set>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_places.h"

namespace {

uint64_t EdgeKey(int a, int b) {
    return static_cast<uint64_t>(a) << 32 | static_cast<uint32_t>(b);
}

struct DirectedEdge {
    int a, b;
    Vec2 mapA, mapB;
};

// Across an edge on the map, as long as the edge.
Vec2 AcrossOnMap(const DirectedEdge& edge) {
    const Vec2 way = edge.mapB - edge.mapA;
    return {-way.y, way.x};
}

// The edges around the selected faces. Seams inside don't count.
std::vector<DirectedEdge> FindOutline(const Object3D& object) {
    assert(IsSoundMesh(object));
    const std::vector<int> places = FindVertexPlaces(object);
    std::unordered_set<uint64_t> sides;
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3 && face.mark != 0; edge++) {
            sides.insert(EdgeKey(places[Corner(face, edge)], places[Corner(face, (edge + 1) % 3)]));
        }
    }
    std::vector<DirectedEdge> outline;
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3 && face.mark != 0; edge++) {
            const int next = (edge + 1) % 3, a = Corner(face, edge), b = Corner(face, next);
            if (places[a] != places[b] && !sides.contains(EdgeKey(places[b], places[a]))) {
                outline.push_back({a, b, face.map[edge], face.map[next]});
            }
        }
    }
    return outline;
}

// Textures, and whether they are glass or a mirror.
ObjectFace MakeFaceWithLookOf(const ObjectFace& source) {
    ObjectFace face;
    face.nt = source.nt;
    face.nt2 = source.nt2;
    face.ref = source.ref;
    return face;
}

// Gives the object these vertices of its own, with their keys.
void TakeVertices(Object3D& object, const std::vector<int>& vertices) {
    Object3D taken;
    CopyVertices(taken, object, vertices);
    object.vertices = std::move(taken.vertices);
    object.keys = std::move(taken.keys);
}

void FinishExtrusion(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.neighbour = {-1, -1, -1};
        face.tag = 0;
    }
    SplitVerticesByFaceMaps(object);
    object.changed = true;
}

} // namespace

void ExtrudeFaces(Object3D& object) {
    RemoveFacesWithMissingVertices(object);
    CopyVertexMapsToFaces(object);
    const std::vector<DirectedEdge> outline = FindOutline(object);

    // The vertices, copies of those in the selection, and four for each wall.
    const int count = VertexCount(object);
    std::vector<int> vertices(count), copyOf(count, -1);
    std::iota(vertices.begin(), vertices.end(), 0);
    ObjectFace wall;
    for (const ObjectFace& face : object.faces) {
        if (face.mark != 0) {
            wall = MakeFaceWithLookOf(face);
            copyOf[face.n0] = copyOf[face.n1] = copyOf[face.n2] = 0;
        }
    }
    for (int i = 0; i < count; i++) {
        if (copyOf[i] == 0) {
            copyOf[i] = static_cast<int>(vertices.size());
            vertices.push_back(i);
        }
    }
    const auto firstOfWalls = static_cast<int>(vertices.size());
    for (const DirectedEdge& edge : outline) {
        vertices.insert(vertices.end(), {edge.a, edge.b, edge.b, edge.a});
    }
    TakeVertices(object, vertices);
    for (int i = 0; i < VertexCount(object); i++) {
        const bool isCopy = i >= count && (i < firstOfWalls || (i - firstOfWalls) % 4 >= 2);
        object.vertices[i].keyFlag = isCopy ? 1 : 0;
    }

    std::ranges::stable_partition(object.faces,
                                  [](const ObjectFace& face) { return face.mark == 0; });
    for (ObjectFace& face : object.faces) {
        if (face.mark != 0) {
            SetFaceIndices(face, copyOf[face.n0], copyOf[face.n1], copyOf[face.n2]);
        }
    }
    for (int first = firstOfWalls; const DirectedEdge& edge : outline) {
        const Vec2 across = AcrossOnMap(edge);
        SetFaceIndices(wall, first, first + 1, first + 2);
        wall.map = {edge.mapA, edge.mapB, edge.mapB + across};
        object.faces.push_back(wall);
        SetFaceIndices(wall, first, first + 2, first + 3);
        wall.map = {edge.mapA, edge.mapB + across, edge.mapA + across};
        object.faces.push_back(wall);
        first += 4;
    }
    FinishExtrusion(object);
}

bool ExtrudeEdges(Object3D& object) {
    RemoveFacesWithMissingVertices(object);
    const auto isSelected = [&](int vertex) { return object.vertices[vertex].keyFlag != 0; };
    const std::vector<int> places = FindVertexPlaces(object);
    std::vector<DirectedEdge> edges;
    std::unordered_set<uint64_t> taken; // by places: a seam gets one strip, too
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            const int next = (edge + 1) % 3, a = Corner(face, edge), b = Corner(face, next);
            const auto [low, high] = std::minmax(places[a], places[b]);
            if (low != high && isSelected(a) && isSelected(b) &&
                taken.insert(EdgeKey(low, high)).second) {
                const ObjectVertex &from = object.vertices[a], &to = object.vertices[b];
                edges.push_back({a, b, {from.u, from.v}, {to.u, to.v}});
            }
        }
    }
    if (edges.empty()) {
        return false;
    }

    CopyVertexMapsToFaces(object);
    const int count = VertexCount(object);
    std::vector<int> vertices(count), copyOf(count, -1);
    std::iota(vertices.begin(), vertices.end(), 0);
    for (int i = 0; i < count; i++) {
        if (isSelected(i)) {
            copyOf[i] = static_cast<int>(vertices.size());
            vertices.push_back(i);
        }
    }
    TakeVertices(object, vertices);
    for (int i = 0; i < VertexCount(object); i++) {
        object.vertices[i].keyFlag = i >= count ? 1 : 0;
    }
    for (ObjectFace& face : object.faces) {
        face.mark = 0;
    }
    for (const DirectedEdge& edge : edges) {
        const Vec2 across = AcrossOnMap(edge);
        ObjectFace strip = MakeFaceWithLookOf(object.faces.front());
        SetFaceIndices(strip, edge.a, copyOf[edge.a], edge.b);
        strip.map = {edge.mapA, edge.mapA + across, edge.mapB};
        object.faces.push_back(strip);
        SetFaceIndices(strip, copyOf[edge.a], copyOf[edge.b], edge.b);
        strip.map = {edge.mapA + across, edge.mapB + across, edge.mapB};
        object.faces.push_back(strip);
    }
    FinishExtrusion(object);
    return true;
}
