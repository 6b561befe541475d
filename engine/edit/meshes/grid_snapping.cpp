#include "engine/edit/meshes/grid_snapping.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "engine/geometry/boundary_loops.h"
#include "engine/math/axes.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/spatial_sort.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"

namespace {

// Keys follow the vertex.
void MoveVertex(Object3D& object, int vertex, const Vec3& place) {
    const Vec3 shift = place - Position(object.vertices[vertex]);
    SetPosition(object.vertices[vertex], place);
    for (VertexKey& key : object.keys) {
        key.vertices[vertex].position += shift;
    }
}

// How far an edge leads along the axis that it follows least, on average. 0: each edge lies in a
// plane of the axes, as those of boxes do, and everything is in its place. Nothing: no edge has a
// length.
std::optional<float> GridStep(const Object3D& object) {
    double sum = 0;
    bool hasLength = false;
    for (const ObjectFace& face : object.faces) {
        const std::array<Vec3, 3> corners = FaceCorners(object, face);
        for (int edge = 0; edge < 3; edge++) {
            const Vec3 way = corners[(edge + 1) % 3] - corners[edge];
            sum += std::min({std::abs(way.x), std::abs(way.y), std::abs(way.z)});
            hasLength = hasLength || way != Vec3();
        }
    }
    const double mean = sum / std::max(3.0 * FaceCount(object), 1.0);
    return hasLength && std::isfinite(mean)
               ? std::optional(mean > WeldDistance(object) ? static_cast<float>(mean) : 0)
               : std::nullopt;
}

// The nearest point of the grid, so that nothing shrinks.
Vec3 OnGrid(const Vec3& point, float step) {
    const auto snap = [step](float value) {
        return step > 0 ? std::round(value / step) * step : value;
    };
    return {snap(point.x), snap(point.y), snap(point.z)};
}

// Finds the vertex nearest to another while vertices move. They stand in the order in which they
// began along one axis, so the search goes outwards from the vertex and soon ends.
class NearestVertices {
public:
    explicit NearestVertices(const Object3D& object)
        : object(object),
          starts(object.vertices.size()),
          order(object.vertices.size()),
          rank(object.vertices.size()) {
        std::array<float, 3> extents;
        for (int i = 0; i < 3; i++) {
            extents[i] = ObjectExtentAlongAxis(object, i);
        }
        const auto axis = static_cast<int>(std::ranges::max_element(extents) - extents.begin());
        for (int i = 0; i < VertexCount(object); i++) {
            starts[i] = AxisValue(Position(object.vertices[i]), axis);
            order[i] = i;
        }
        std::ranges::stable_sort(order, {}, [&](int vertex) { return starts[vertex]; });
        for (int i = 0; i < VertexCount(object); i++) {
            rank[order[i]] = i;
        }
    }

    void NoteMove(float distance) { longestMove = std::max(longestMove, distance); }

    // -1: none lies within the distance.
    int Find(int vertex, float farthest) const {
        int nearest = -1;
        float best = farthest;
        for (const int step : {-1, 1}) {
            for (int i = rank[vertex] + step; i >= 0 && i < VertexCount(object); i += step) {
                const int other = order[i];
                if (best == 0 ||
                    std::abs(starts[other] - starts[vertex]) - 2 * longestMove > best) {
                    break;
                }
                const float distance = Vec3Length(Position(object.vertices[other]) -
                                                  Position(object.vertices[vertex]));
                if (distance < best || (distance == best && other < nearest)) {
                    best = distance;
                    nearest = other;
                }
            }
        }
        return nearest;
    }

private:
    const Object3D& object;
    std::vector<float> starts;
    std::vector<int> order, rank;
    float longestMove = 0;
};

void CloseOpenEdges(Object3D& object, float step) {
    constexpr float farthest = 100;
    const std::vector<char> isOpen = FindOpenVertices(object);
    NearestVertices vertices(object);
    for (int i = 0; i < VertexCount(object); i++) {
        const int nearest = isOpen[i] ? vertices.Find(i, farthest) : -1;
        if (nearest < 0) {
            continue;
        }
        const Vec3 from = Position(object.vertices[i]), other = Position(object.vertices[nearest]);
        const Vec3 middle = OnGrid((from + other) * 0.5f, step);
        for (const int vertex : {i, nearest}) {
            const Vec3 before = Position(object.vertices[vertex]);
            MoveVertex(object, vertex, middle);
            vertices.NoteMove(Vec3Length(middle - before));
        }
    }
}

bool AreSecondNeighbours(const Object3D& object, int a, int b) {
    return std::ranges::any_of(object.faces[a].neighbour, [&](int next) {
        return next >= 0 && std::ranges::find(object.faces[next].neighbour, b) !=
                                object.faces[next].neighbour.end();
    });
}

enum Mark : int16_t { sound = 0, doubled = 1, turnedOver = 2 };

// Of faces that lie on each other, or fold back onto a neighbour's neighbour. Both share an edge.
void MarkDoubles(Object3D& object, float distance) {
    WeldRules rules;
    rules.distanceSquared = distance * distance;
    const std::vector<int> places = FindWeldTargets(object, rules);
    const auto placesOf = [&](int face) {
        const ObjectFace& corners = object.faces[face];
        return std::array{places[corners.n0], places[corners.n1], places[corners.n2]};
    };
    struct FaceEdge {
        int a, b, face;
        auto operator<=>(const FaceEdge&) const = default;
    };
    const auto edgesOf = [&](int face) {
        const auto [a, b, c] = placesOf(face);
        return std::array<FaceEdge, 3>{{{std::min(a, b), std::max(a, b), face},
                                        {std::min(b, c), std::max(b, c), face},
                                        {std::min(c, a), std::max(c, a), face}}};
    };
    std::vector<FaceEdge> edges;
    for (int i = 0; i < FaceCount(object); i++) {
        const auto own = edgesOf(i);
        edges.insert(edges.end(), own.begin(), own.end());
    }
    std::ranges::sort(edges);

    for (int i = 0; i < FaceCount(object); i++) {
        const std::array<int, 3> corners = placesOf(i);
        const auto isDoubleOf = [&](int other) {
            const std::array<int, 3> others = placesOf(other);
            const auto shared = std::ranges::count_if(
                corners, [&](int place) { return std::ranges::count(others, place) > 0; });
            return shared == 3 || (shared == 2 && AreSecondNeighbours(object, i, other));
        };
        for (const FaceEdge& edge : edgesOf(i)) {
            for (auto other = std::ranges::lower_bound(edges, FaceEdge{edge.a, edge.b, 0});
                 other != edges.end() && other->a == edge.a && other->b == edge.b &&
                 object.faces[i].mark == sound;
                 ++other) {
                if (other->face != i && object.faces[other->face].mark == sound &&
                    isDoubleOf(other->face)) {
                    object.faces[i].mark = doubled;
                }
            }
        }
    }
}

} // namespace

bool SnapMeshToEdgeGrid(Object3D& object) {
    const std::optional<float> step = GridStep(object);
    if (!step) {
        return false;
    }
    ComputeNormalsKeepingSeams(object);
    SortVerticesAlongLongestAxis(object);
    for (int i = 0; i < VertexCount(object); i++) {
        MoveVertex(object, i, OnGrid(Position(object.vertices[i]), *step));
        object.vertices[i].keyFlag = 0;
    }
    CloseOpenEdges(object, *step);

    for (ObjectFace& face : object.faces) {
        const Vec3 oldNormal = face.normal;
        ComputeFaceNormal(face, object);
        face.mark = Vec3Dot(oldNormal, face.normal) > 0 ? sound : turnedOver;
    }
    SortMeshAlongLongestAxis(object);
    BuildFaceNeighboursWelded(object);
    const float distance = LooseWeldDistance(object);
    MarkDoubles(object, distance);
    for (ObjectFace& face : object.faces) {
        const auto [a, b, c] = FaceCorners(object, face);
        const bool lostEdge =
            std::min({Vec3Length(b - a), Vec3Length(c - b), Vec3Length(a - c)}) < distance;
        face.mark = face.mark != sound || lostEdge ? 1 : 0;
    }
    ComputeNormalsKeepingSeams(object);
    object.changed = true;
    return true;
}
