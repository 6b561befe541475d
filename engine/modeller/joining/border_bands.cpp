#include "engine/modeller/joining/border_bands.h"

#include <algorithm>
#include <cassert>
#include <map>

#include "engine/geometry/node_loops.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/triangulate_polygon.h"
#include "engine/mesh/vertex_places.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

// A closed row of points.
struct Ring {
    std::vector<Vec3> points;
    std::vector<Vec2> maps;

    int Count() const { return static_cast<int>(points.size()); }
    const Vec3& At(int i) const { return points[(i % Count() + Count()) % Count()]; }
};

Ring RingOf(const Object3D& object, const std::vector<int>& loop) {
    Ring ring;
    for (const int vertex : loop) {
        ring.points.push_back(object.vertices[vertex].calcPosition);
        ring.maps.push_back({object.vertices[vertex].u, object.vertices[vertex].v});
    }
    return ring;
}

// Twice the enclosed area, towards the side from which the ring runs counter-clockwise.
Vec3 AreaOf(const std::vector<Vec3>& points) {
    Vec3 area;
    for (size_t i = 1; i + 1 < points.size(); i++) {
        area += Cross(points[i] - points[0], points[i + 1] - points[0]);
    }
    return area;
}

float LengthOf(const Ring& ring) {
    float length = 0;
    for (int i = 0; i < ring.Count(); i++) {
        length += Vec3Length(ring.At(i + 1) - ring.At(i));
    }
    return length;
}

// Joins two rings, whose edges the new faces have, by the shortest sides across. Every face has its
// own vertices, with the maps of the first ring.
Mesh BuildBand(const Ring& a, const Ring& b, int texture) {
    assert(a.Count() > 0 && b.Count() > 0);
    // Seen along both from their middles, so that rings of different sizes meet evenly.
    const auto centred = [](const Ring& ring) {
        Vec3 middle;
        for (const Vec3& point : ring.points) {
            middle += point * (1 / static_cast<float>(ring.Count()));
        }
        float size = 0;
        for (const Vec3& point : ring.points) {
            size = std::max(size, Vec3Length(point - middle));
        }
        Ring result = ring;
        for (Vec3& point : result.points) {
            point = (point - middle) * (size > 0 ? 1 / size : 1);
        }
        return result;
    };
    const Ring shapeA = centred(a), shapeB = centred(b);
    const auto distance = [&](int i, int j) {
        return Vec3LengthSquared(shapeA.At(i) - shapeB.At(j));
    };
    int start = 0;
    for (int j = 1; j < b.Count(); j++) {
        start = distance(0, j) < distance(0, start) ? j : start;
    }

    Mesh band = std::make_unique<Object3D>();
    const auto addFace = [&](int i, int nextA, int j, int nextB) {
        const int first = VertexCount(*band);
        const std::array corners = {a.At(i), nextA != i ? a.At(nextA) : b.At(nextB), b.At(j)};
        const auto mapAt = [&](int k) { return a.maps[(k % a.Count() + a.Count()) % a.Count()]; };
        const std::array maps = {mapAt(i), mapAt(nextA), mapAt(i)};
        ObjectFace& face = band->faces.emplace_back();
        for (int k = 0; k < 3; k++) {
            ObjectVertex& vertex = band->vertices.emplace_back();
            SetPosition(vertex, corners[k]);
            vertex.u = maps[k].x;
            vertex.v = maps[k].y;
            vertex.weights = {1, 1, 1, 1};
            face.map[k] = maps[k];
        }
        SetFaceIndices(face, first, first + 1, first + 2);
        face.nt = static_cast<int16_t>(texture);
    };
    for (int i = 0, j = 0; i < a.Count() || j < b.Count();) {
        const int atB = start - j;
        const bool advancesA =
            j == b.Count() || (i < a.Count() && distance(i + 1, atB) <= distance(i, atB - 1));
        if (advancesA) {
            addFace(i, i + 1, atB, atB);
            i++;
        } else {
            addFace(i, i, atB, atB - 1);
            j++;
        }
    }
    ComputeVertexNormals(*band);
    return band;
}

// Of a copy, so that the object keeps its neighbours and tags. Sets the last border face's texture.
BorderLoops FindLoops(const Object3D& object, bool onlySelected, int& texture) {
    assert(IsSoundMesh(object));
    const Mesh copy = DuplicateObject3D(object);
    BuildFaceNeighboursWelded(*copy);
    const std::vector<int> places = FindVertexPlaces(object);
    std::vector<char> isSelected(places.size(), onlySelected ? 0 : 1);
    for (int i = 0; i < VertexCount(object) && onlySelected; i++) {
        isSelected[places[i]] |= object.vertices[i].keyFlag != 0 ? 1 : 0;
    }
    std::vector<NodeEdge> edges;
    for (const ObjectFace& face : copy->faces) {
        for (int edge = 0; edge < 3; edge++) {
            const int from = places[Corner(face, edge)], to = places[Corner(face, (edge + 1) % 3)];
            if (face.neighbour[edge] < 0 && from != to && isSelected[from] && isSelected[to]) {
                edges.push_back({to, from});
                texture = face.nt;
            }
        }
    }
    CancelOpposites(edges);
    std::map<int, int> balance;
    for (const NodeEdge& edge : edges) {
        balance[edge.from]++;
        balance[edge.to]--;
    }
    const bool isClosed = std::ranges::all_of(balance, [](const auto& b) { return b.second == 0; });
    BorderLoops loops = isClosed ? FollowLoops(std::move(edges)) : BorderLoops();
    std::erase_if(loops, [](const std::vector<int>& loop) { return loop.size() < 3; });
    return loops;
}

// Calculated positions have to be up to date. Without points: there is no border.
Ring LongestBorder(const Object3D& object) {
    int texture = 0;
    Ring longest;
    for (const std::vector<int>& loop : FindLoops(object, false, texture)) {
        Ring ring = RingOf(object, loop);
        if (longest.points.empty() || LengthOf(ring) > LengthOf(longest)) {
            longest = std::move(ring);
        }
    }
    return longest;
}

} // namespace

BorderLoops FindSelectedBorders(const Object3D& object) {
    int texture = 0;
    return FindLoops(object, true, texture);
}

HoleResult CloseSelectedHole(Object3D& object, bool staysFlat) {
    const auto isSelected = [](const ObjectVertex& vertex) { return vertex.keyFlag != 0; };
    if (std::ranges::count_if(object.vertices, isSelected) < 3) {
        return HoleResult::NothingSelected;
    }
    int texture = 0;
    const BorderLoops loops = FindLoops(object, true, texture);
    if (loops.size() != 1) {
        return HoleResult::NotClosed;
    }
    std::vector<Vec3> points;
    Vec3 middle;
    for (const int vertex : loops[0]) {
        points.push_back(Position(object.vertices[vertex]));
        middle += points.back() * (1 / static_cast<float>(loops[0].size()));
    }
    Vec3 normal = -AreaOf(points); // as that of a face that runs with the loop
    Vec3Normalize(normal);

    std::vector<std::array<int, 3>> triangles;
    if (Vec3Length(normal) < 0.5f ||
        !TriangulateContours(object.vertices, {loops[0]}, normal, triangles)) {
        return HoleResult::Failed;
    }
    if (staysFlat) {
        // With all vertices at their places: seams stay closed.
        const std::vector<int> places = FindVertexPlaces(object);
        std::vector<char> moves(places.size());
        for (int i = 0; i < VertexCount(object); i++) {
            moves[places[i]] |= isSelected(object.vertices[i]) ? 1 : 0;
        }
        for (int i = 0; i < VertexCount(object); i++) {
            ObjectVertex& vertex = object.vertices[i];
            const Vec3 move = normal * Vec3Dot(normal, middle - Position(vertex));
            if (moves[places[i]] == 0) {
                continue;
            }
            SetPosition(vertex, Position(vertex) + move);
            for (VertexKey& key : object.keys) {
                key.vertices[i].position += move;
            }
        }
    }

    Object3D cap;
    CopyVertices(cap, object, loops[0]);
    for (ObjectVertex& vertex : cap.vertices) {
        vertex.tag = 0;
        vertex.keyFlag = 1;
    }
    for (const std::array<int, 3>& triangle : triangles) {
        ObjectFace& face = cap.faces.emplace_back();
        for (int corner = 0; corner < 3; corner++) {
            const auto number = std::ranges::find(loops[0], triangle[corner]) - loops[0].begin();
            Corner(face, corner) = static_cast<int>(number);
            face.map[corner] = {cap.vertices[number].u, cap.vertices[number].v};
        }
        face.mark = 1;
        face.nt = static_cast<int16_t>(texture);
    }
    for (ObjectFace& face : object.faces) {
        face.mark = 0;
    }
    MergeObjectInto(object, &cap);
    ComputeVertexNormals(object);
    object.changed = true;
    return HoleResult::Closed;
}

Mesh BridgeSelectedBorderLoops(const Object3D& object) {
    const BorderLoops loops = FindSelectedBorders(object);
    if (loops.size() != 2) {
        return nullptr;
    }
    const Mesh copy = DuplicateObject3D(object);
    for (ObjectVertex& vertex : copy->vertices) {
        vertex.calcPosition = Position(vertex);
    }
    Mesh band =
        BuildBand(RingOf(*copy, loops[0]), RingOf(*copy, loops[1]), object.faces.front().nt);
    static_cast<ObjectBasics&>(*band) = object;
    return band;
}

Mesh BuildJunctionMesh(const Object3D& region, const Object3D& other) {
    const Mesh hole = DuplicateObject3D(region), end = DuplicateObject3D(other);
    TransformObjectVertices(*hole);
    TransformObjectVertices(*end);
    Ring from = LongestBorder(*hole), to = LongestBorder(*end);
    if (from.points.empty() || to.points.empty()) {
        return nullptr;
    }
    // The new faces take the place of the region's, whose edges they have.
    std::ranges::reverse(from.points);
    std::ranges::reverse(from.maps);
    // The other object may be turned inside out.
    if (Vec3Dot(AreaOf(from.points), AreaOf(to.points)) > 0) {
        std::ranges::reverse(to.points);
        std::ranges::reverse(to.maps);
    }
    Mesh band = BuildBand(from, to, other.faces.front().nt);
    for (ObjectVertex& vertex : band->vertices) {
        vertex.keyFlag = 1;
    }
    for (ObjectFace& face : band->faces) {
        face.mark = 1;
    }
    return band;
}
