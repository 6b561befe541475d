#include "engine/mesh/face_neighbours.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <limits>

#include "engine/mesh/item_groups.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"

namespace {

// The two lowest faces of some that are added in increasing order.
struct LowestFaces {
    int first = -1, second = -1;

    void Add(int face) {
        if (first < 0) {
            first = face;
        } else if (second < 0 && face != first) {
            second = face;
        }
    }
    int Except(int face) const { return face == first ? second : first; }
};

// A face that uses an edge between two vertices.
struct EdgeUse {
    int higherVertex;
    int slot;      // three times the face, plus its edge
    int direction; // 1: the face runs to the higher vertex, -1: back, 0: from a vertex to itself

    int Face() const { return slot / 3; }
    bool operator<(const EdgeUse& other) const {
        return higherVertex != other.higherVertex ? higherVertex < other.higherVertex
                                                  : slot < other.slot;
    }
};

// Calls use(uses) once for every edge, on several threads, with the faces that share it in
// increasing order.
template <typename Function>
void ForEachEdge(std::span<const FaceVertices> faces, int vertexCount, Function use) {
    assert(std::ranges::all_of(
        faces, [&](const FaceVertices& face) { return AreBelowOrNone(face, vertexCount); }));
    PackedArray<int> lowerVertices(faces.size() * 3);
    ParallelFor(static_cast<int>(faces.size()), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            for (int edge = 0; edge < 3; edge++) {
                lowerVertices[3 * i + edge] = std::min(faces[i][edge], faces[i][(edge + 1) % 3]);
            }
        }
    });
    GroupedItems<EdgeUse> edges = GroupItems(lowerVertices, vertexCount, [&](int slot) {
        const FaceVertices& face = faces[slot / 3];
        const int from = face[slot % 3], to = face[(slot + 1) % 3];
        return EdgeUse{std::max(from, to), slot, (from < to) - (from > to)};
    });
    ParallelFor(vertexCount, parallelGrain, [&](int beginVertex, int endVertex) {
        for (int vertex = beginVertex; vertex < endVertex; vertex++) {
            const std::span<EdgeUse> uses(edges.items.data() + edges.first[vertex],
                                          edges.items.data() + edges.first[vertex + 1]);
            std::sort(uses.begin(), uses.end());
            for (auto begin = uses.begin(); begin != uses.end();) {
                const auto end = std::find_if(begin, uses.end(), [&](const EdgeUse& other) {
                    return other.higherVertex != begin->higherVertex;
                });
                use(std::span<const EdgeUse>(begin, end));
                begin = end;
            }
        }
    });
}

// An edge from a vertex to itself touches every face at that vertex.
void LinkCollapsedEdges(Object3D& object, std::span<const FaceVertices> faces) {
    std::vector<LowestFaces> lowest(object.vertices.size());
    for (size_t i = 0; i < faces.size(); i++) {
        for (const int vertex : faces[i]) {
            lowest[vertex].Add(static_cast<int>(i));
        }
    }
    for (size_t i = 0; i < faces.size(); i++) {
        for (int edge = 0; edge < 3; edge++) {
            if (faces[i][edge] == faces[i][(edge + 1) % 3]) {
                object.faces[i].neighbour[edge] =
                    lowest[faces[i][edge]].Except(static_cast<int>(i));
            }
        }
    }
}

// Of the faces at one edge: the one that goes on most nearly flat. Of equally flat ones, as doubled
// surfaces have them, it is one that runs along the edge in the opposite direction.
int FlattestNeighbour(const Object3D& object, std::span<const EdgeUse> uses, const EdgeUse& use) {
    constexpr float sameWay = 0.001f;
    int flattest = -1;
    float most = std::numeric_limits<float>::lowest();
    for (const EdgeUse& other : uses) {
        const float flatness =
            Vec3Dot(object.faces[use.Face()].normal, object.faces[other.Face()].normal) -
            (other.direction == use.direction ? sameWay : 0);
        if (other.Face() != use.Face() && flatness > most) {
            most = flatness;
            flattest = other.Face();
        }
    }
    return flattest;
}

enum class Crossing { LowestFace, Flattest }; // where more than two faces meet

// Fills the slots of the object for these corners.
void LinkFaces(Object3D& object, std::span<const FaceVertices> faces,
               Crossing crossing = Crossing::LowestFace) {
    assert(faces.size() == object.faces.size());
    constexpr size_t mostCompared = 64; // fans of very many faces around one edge take long
    object.hasNeighbours = true;
    std::atomic<bool> anyCollapsed = false;
    ForEachEdge(faces, VertexCount(object), [&](std::span<const EdgeUse> uses) {
        if (uses[0].direction == 0) {
            anyCollapsed = true;
            return;
        }
        if (crossing == Crossing::Flattest && uses.size() > 2 && uses.size() <= mostCompared) {
            for (const EdgeUse& use : uses) {
                object.faces[use.Face()].neighbour[use.slot % 3] =
                    FlattestNeighbour(object, uses, use);
            }
            return;
        }
        LowestFaces lowest;
        for (const EdgeUse& use : uses) {
            lowest.Add(use.Face());
        }
        for (const EdgeUse& use : uses) {
            object.faces[use.Face()].neighbour[use.slot % 3] = lowest.Except(use.Face());
        }
    });
    if (anyCollapsed) {
        LinkCollapsedEdges(object, faces);
    }
}

// Vertices at the same place count as one.
PackedArray<FaceVertices> WeldedFaceVertices(const Object3D& object) {
    WeldRules rules;
    const float distance = std::max(TINY_EPSILON, WeldDistance(object)); // of large objects
    rules.distanceSquared = distance * distance;
    const std::vector<int> targets = FindWeldTargets(object, rules);
    PackedArray<FaceVertices> faces = PackFaceVertices(object);
    for (FaceVertices& face : faces) {
        face = {targets[face[0]], targets[face[1]], targets[face[2]]};
    }
    return faces;
}

// Links the faces at one edge, each to the one whose normal is closest.
void LinkByNormal(Object3D& object, float minimumDot, std::span<const EdgeUse> uses) {
    constexpr int maximumCandidates = 8;
    const auto slotOf = [&](const EdgeUse& use) -> int& {
        return object.faces[use.Face()].neighbour[use.slot % 3];
    };
    for (const EdgeUse& use : uses) {
        slotOf(use) = -1;
    }
    for (const EdgeUse& use : uses) {
        if (slotOf(use) >= 0) {
            continue;
        }
        float bestDot = minimumDot;
        int candidates = 0;
        for (const EdgeUse& other : uses) {
            if (other.Face() == use.Face()) {
                continue;
            }
            if (candidates++ == maximumCandidates) {
                break;
            }
            const float dot =
                Vec3Dot(object.faces[use.Face()].normal, object.faces[other.Face()].normal);
            if (dot > bestDot) {
                bestDot = dot;
                slotOf(use) = other.Face();
            }
        }
        const int neighbour = slotOf(use);
        auto back = std::partition_point(uses.begin(), uses.end(), [&](const EdgeUse& other) {
            return other.Face() < neighbour;
        });
        for (; neighbour >= 0 && back != uses.end() && back->Face() == neighbour; back++) {
            if (back->direction == -use.direction) {
                slotOf(*back) = use.Face();
            }
        }
    }
}

// The vertices at the ends of an edge.
struct EdgeEnds {
    int from, to;
};

EdgeEnds EndsOf(const ObjectFace& face, int edge) {
    return {Corner(face, edge), Corner(face, (edge + 1) % 3)};
}

// True when some edge of the face has ends that the test takes.
template <typename Test>
bool HasEdge(const ObjectFace& face, Test test) {
    return test(EndsOf(face, 0)) || test(EndsOf(face, 1)) || test(EndsOf(face, 2));
}

bool IsOpposite(EdgeEnds a, EdgeEnds b) {
    return a.from == b.to && a.to == b.from;
}

bool IsOppositeByPosition(const Object3D& object, EdgeEnds a, EdgeEnds b, float distanceSquared) {
    const auto near = [&](int p, int q) {
        return Vec3LengthSquared(Position(object.vertices[p]) - Position(object.vertices[q])) <
               distanceSquared;
    };
    return near(a.from, b.to) && near(a.to, b.from);
}

int FindByVertices(const Object3D& object, int face, int edge) {
    const EdgeEnds ends = EndsOf(object.faces[face], edge);
    for (int i = 0; i < FaceCount(object); i++) {
        if (i != face &&
            HasEdge(object.faces[i], [&](EdgeEnds other) { return IsOpposite(ends, other); })) {
            return i;
        }
    }
    return -1;
}

int FindByPosition(const Object3D& object, int face, int edge) {
    const EdgeEnds ends = EndsOf(object.faces[face], edge);
    for (int i = 0; i < FaceCount(object); i++) {
        if (i != face && HasEdge(object.faces[i], [&](EdgeEnds other) {
                return IsOppositeByPosition(object, ends, other, SMALL_EPSILON * SMALL_EPSILON);
            })) {
            return i;
        }
    }
    return -1;
}

int FindInRange(const Object3D& object, int face, int edge, int first, int end) {
    assert(first >= 0 && first <= end && end <= FaceCount(object));
    const EdgeEnds ends = EndsOf(object.faces[face], edge);
    const auto touches = [&](int i) {
        return HasEdge(object.faces[i], [&](EdgeEnds other) {
            return IsOpposite(ends, other) ||
                   IsOppositeByPosition(object, ends, other, TINY_EPSILON);
        });
    };
    for (int i = face - 1; i >= first; i--) {
        if (touches(i)) {
            return i;
        }
    }
    for (int i = face + 1; i < end; i++) {
        if (touches(i)) {
            return i;
        }
    }
    return -1;
}

} // namespace

void BuildFaceNeighbours(Object3D& object) {
    LinkFaces(object, PackFaceVertices(object));
}

void BuildFaceNeighboursWelded(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
    }
    LinkFaces(object, WeldedFaceVertices(object));
    object.changed = true;
}

void BuildFaceNeighboursAlongSurface(Object3D& object, bool acrossSeams) {
    LinkFaces(object, acrossSeams ? WeldedFaceVertices(object) : PackFaceVertices(object),
              Crossing::Flattest);
}

void BuildFaceNeighboursByNormal(Object3D& object, float minimumDot) {
    assert(minimumDot >= -1 && minimumDot <= 1);
    object.hasNeighbours = true;
    ForEachEdge(PackFaceVertices(object), VertexCount(object),
                [&](std::span<const EdgeUse> uses) { LinkByNormal(object, minimumDot, uses); });
}

void BuildFaceNeighboursAndNormalLengths(Object3D& object) {
    BuildFaceNeighbours(object);
    for (ObjectFace& face : object.faces) {
        face.faceRadius = Vec3LengthSquared(face.normal);
    }
}

std::vector<FaceNeighbours> FindNeighbourFaces(const Object3D& object) {
    std::vector<FaceNeighbours> neighbours(object.faces.size());
    ForEachEdge(PackFaceVertices(object), VertexCount(object), [&](std::span<const EdgeUse> uses) {
        LowestFaces lowest[3]; // by direction
        for (const EdgeUse& use : uses) {
            lowest[1 + use.direction].Add(use.Face());
        }
        for (const EdgeUse& use : uses) {
            neighbours[use.Face()][use.slot % 3] = lowest[1 - use.direction].Except(use.Face());
        }
    });
    return neighbours;
}

std::vector<SharedEdge> FindSharedEdges(std::span<const FaceVertices> corners, int vertexCount) {
    constexpr int notFirst = -2;
    PackedArray<FaceVertices> faces(corners.begin(), corners.end());
    for (FaceVertices& face : faces) {
        if (face[0] == face[1] || face[1] == face[2] || face[2] == face[0]) {
            face = {-1, -1, -1}; // belongs to no edge
        }
    }
    std::vector<int> otherFaces(3 * faces.size(), notFirst); // where edges first come
    ForEachEdge(faces, vertexCount, [&](std::span<const EdgeUse> uses) {
        // The first face in one direction goes with the first in the other, and so on.
        const auto next = [&](auto from, int direction) {
            return std::ranges::find(from, uses.end(), direction, &EdgeUse::direction);
        };
        auto along = next(uses.begin(), 1), back = next(uses.begin(), -1);
        while (along != uses.end() || back != uses.end()) {
            const auto first = std::min(along, back), other = std::max(along, back);
            otherFaces[first->slot] = other == uses.end() ? -1 : other->Face();
            along = along == uses.end() ? along : next(along + 1, 1);
            back = back == uses.end() ? back : next(back + 1, -1);
        }
    });
    const std::vector<int> slots =
        SelectNumbers(static_cast<int>(otherFaces.size()),
                      [&](int slot) { return otherFaces[slot] != notFirst; });
    std::vector<SharedEdge> edges;
    edges.reserve(slots.size());
    for (const int slot : slots) {
        edges.push_back({slot / 3, slot % 3, otherFaces[slot]});
    }
    return edges;
}

bool MapEdgeContinuous(const Object3D& object, int face, Vec2 uvA, Vec2 uvB) {
    const auto near = [&](int vertex, Vec2 uv) {
        const ObjectVertex& v = object.vertices[vertex];
        return Vec2Length(Vec2{v.u, v.v} - uv) < TINY_EPSILON;
    };
    return HasEdge(object.faces[face],
                   [&](EdgeEnds ends) { return near(ends.from, uvB) && near(ends.to, uvA); });
}

int FindNeighbourFaceEdge01(const Object3D& object, int face) {
    return FindByVertices(object, face, 0);
}
int FindNeighbourFaceEdge12(const Object3D& object, int face) {
    return FindByVertices(object, face, 1);
}
int FindNeighbourFaceEdge20(const Object3D& object, int face) {
    return FindByVertices(object, face, 2);
}

int FindNeighbourFaceByPosition01(const Object3D& object, int face) {
    return FindByPosition(object, face, 0);
}
int FindNeighbourFaceByPosition12(const Object3D& object, int face) {
    return FindByPosition(object, face, 1);
}
int FindNeighbourFaceByPosition20(const Object3D& object, int face) {
    return FindByPosition(object, face, 2);
}

int FindNeighbourFaceInRange01(const Object3D& object, int face, int first, int end) {
    return FindInRange(object, face, 0, first, end);
}
int FindNeighbourFaceInRange12(const Object3D& object, int face, int first, int end) {
    return FindInRange(object, face, 1, first, end);
}
int FindNeighbourFaceInRange20(const Object3D& object, int face, int first, int end) {
    return FindInRange(object, face, 2, first, end);
}
